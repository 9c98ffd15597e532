/** Kinds of files that screens and uploads treat apart. */
export enum FileTypeEnum {
  Image = 'image',
  Video = 'video',
  Audio = 'audio',
  File = 'file',
  PDF = 'pdf',
  ZIP = 'zip',
}

export interface TypeRef {
  type: string;
  /** translation key */
  name: string;
  icon: string;
}

const typeRef = (type: string, icon = type, name = type): TypeRef => ({
  type,
  name: `shared.globals.typeRefs.${name}`,
  icon,
});

const EXTENSIONS: [extensions: string, ref: TypeRef][] = [
  ['jpg png gif bmp tiff jpeg webp avif', typeRef('image', 'photo')],
  ['mov mp4 avi webm', typeRef('video', 'movie')],
  ['txt', typeRef('text')],
  ['mp3 wav m4a mpk ogg', typeRef('audio', 'music', 'music')],
  ['exe msi', typeRef('program')],
  ['pdf', typeRef('pdf')],
  ['folder', typeRef('folder', 'cloud-folder')],
  ['sync-folder', typeRef('sync-folder')],
  ['zip', typeRef('zip', 'file-zip')],
];

/** Type, name and icon by lower-case file extension. */
export const typeRefs: Readonly<Record<string, TypeRef | undefined>> = Object.assign(
  Object.create(null), // a file may end in ".constructor"
  ...EXTENSIONS.flatMap(([extensions, ref]) =>
    extensions.split(' ').map((extension) => ({ [extension]: ref })),
  ),
);

export const fileTypeOf = (extension: string): string | undefined => typeRefs[extension]?.type;

export const hasPreviewType = (extension: string): boolean =>
  ['image', 'audio', 'video'].includes(fileTypeOf(extension) ?? '');

/** Types that the desktop app opens with the system's own viewer. */
export const desktopOpenableFileTypes: readonly string[] = (
  'image pdf doc dot docx dotx docm dotm xls xlt xla xlsx xltx xlsm xltm xlam xlsb ppt pot pps ppa pptx potx ppsx ' +
  'ppam pptm potm ppsm mdb plain/text txt rtf psw tmd pwd odt ott htm html sxw'
).split(' ');
