import type { CloudFile } from '@core/models/files/cloud-file';
import { FileTypeEnum } from '@core/models/files/file-types';
import type { Dimensions } from '../download/download.service';

const MAX_SIDE = 336;
const UNKNOWN_BOX: Dimensions = { width: 336, height: 189 };
const FILE_ROW_HEIGHT = 56;

/** By download address: a message's file model is replaced whenever the message is fetched again. */
const learnedSizes = new Map<string, Dimensions>();

export function learnSize({ downloadUrl }: CloudFile, size: Dimensions): void {
  if (downloadUrl) learnedSizes.set(downloadUrl, size);
}

export function sizeOf({ width, height, downloadUrl }: CloudFile): Dimensions | undefined {
  return width > 0 && height > 0 ? { width, height } : learnedSizes.get(downloadUrl);
}

/** The box of a picture or video still: fitted into a square, never enlarged. */
export function calculateDimensions(size: Dimensions | undefined): Dimensions {
  if (!size) return UNKNOWN_BOX;
  const scale = Math.min(1, MAX_SIDE / size.width, MAX_SIDE / size.height);
  const fit = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: fit(size.width), height: fit(size.height) };
}

export const hasPoster = (file: CloudFile): boolean => !!(file.base64preview || file.previewFile);

/** For lists that must know how high a row is before they draw it. */
export function estimateFileHeight(file: CloudFile): number {
  if (file.fileType === FileTypeEnum.Image) return calculateDimensions(sizeOf(file)).height;
  if (file.fileType !== FileTypeEnum.Video) return FILE_ROW_HEIGHT;
  return calculateDimensions(hasPoster(file) ? sizeOf(file) : undefined).height;
}
