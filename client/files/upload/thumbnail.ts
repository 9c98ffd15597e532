/*
 * Makes a small JPEG preview of a picture or video, both as a data URL and as a file that can be
 * uploaded by itself. The extension decides how the source is decoded: a picture becomes a bitmap,
 * a video is loaded into a detached element and moved to an early frame. Both then go through the
 * same drawing step. A decoding failure is logged and becomes null, so the upload can go on
 * without a preview.
 */
import { ab2base64 } from '@base/crypto/encodings';
import { FileTypeEnum, fileTypeOf } from '@core/models/files/file-types';
import { extensionOf } from './resumable-file-upload';

const THUMBNAIL_QUALITY = 0.01;
const MAX_SIDE = 500;
/** Some videos neither load nor fail. */
const VIDEO_TIMEOUT_MS = 15_000;

export interface Thumbnail {
  /** Of the picture or video itself. */
  width: number;
  height: number;
  thumbDataURL: string;
  thumbImage: File;
}

/** Null for anything but a picture or video that this browser can decode. */
export async function getThumbnail(file: File): Promise<Thumbnail | null> {
  const type = fileTypeOf(extensionOf(file.name).toLowerCase());
  if (type !== FileTypeEnum.Image && type !== FileTypeEnum.Video) return null;
  try {
    // The await keeps a rejection inside this try.
    return await (type === FileTypeEnum.Image ? ofImage(file) : ofVideo(file));
  } catch (error) {
    console.warn('[WARN] getThumbnail could not decode the file', error);
    return null;
  }
}

async function ofImage(file: File): Promise<Thumbnail> {
  const bitmap = await createImageBitmap(file);
  return draw(bitmap, bitmap.width, bitmap.height, file.name).finally(() => bitmap.close());
}

async function ofVideo(file: File): Promise<Thumbnail> {
  const url = URL.createObjectURL(file);
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', src: url });
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    await new Promise((resolve, reject) => {
      // Before a seek, some browsers draw no frame at all.
      video.onloadedmetadata = () => (video.currentTime = 0.01);
      video.onseeked = resolve;
      video.onerror = reject;
      timer = setTimeout(reject, VIDEO_TIMEOUT_MS, new Error('The video does not load.'));
    });
    return await draw(video, video.videoWidth, video.videoHeight, file.name);
  } finally {
    clearTimeout(timer);
    // Loading without a source makes the element let go of the file.
    video.removeAttribute('src');
    video.load();
    URL.revokeObjectURL(url);
  }
}

async function draw(
  source: CanvasImageSource,
  width: number,
  height: number,
  name: string,
): Promise<Thumbnail> {
  if (!width || !height) throw new Error('There is no picture.');
  // Counting MAX_SIDE in keeps small pictures from being enlarged: 1000 by 600 shrinks to 500 by
  // 300, while 200 by 100 stays as it is.
  const longest = Math.max(width, height, MAX_SIDE);
  const fit = (side: number) => Math.max(1, Math.floor((side * MAX_SIDE) / longest));
  const canvas = new OffscreenCanvas(fit(width), fit(height));
  canvas.getContext('2d')!.drawImage(source, 0, 0, canvas.width, canvas.height);
  const type = 'image/jpeg';
  const jpeg = await canvas.convertToBlob({ type, quality: THUMBNAIL_QUALITY });
  return {
    width,
    height,
    thumbDataURL: `data:${type};base64,${ab2base64(await jpeg.arrayBuffer())}`,
    thumbImage: new File([jpeg], name.replace(/\.[^.]+$/, '.jpg'), { type }),
  };
}
