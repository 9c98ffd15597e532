import { extname } from 'node:path';

const words = (text: string) => text.split(' ');

/** Extensions, and beginnings of media types. */
export const ALLOWED_FILETYPES_TO_OPEN = [
  ...words('image audio/ video/ image/ application/pdf doc dot docx dotx docm dotm'),
  ...words('xls xlt xla xlsx xltx xlsm xltm xlam xlsb ppt pot pps ppa pptx potx ppsx ppam pptm potm ppsm'),
  ...words('mdb plain/text txt rtf psw tmd pwd odt ott htm html sxw'),
];

/** What files of the allowed media types are usually called. */
const USUAL_EXTENSIONS = [
  ...words('pdf png apng jpg jpeg jpe jfif jxl gif webp avif heic heif bmp tif tiff ico psd'),
  ...words('mp3 m4a aac oga ogg opus flac wav aif aiff amr mid midi wma'),
  ...words('mp4 m4v mov webm mkv avi mpg mpeg ogv 3gp wmv flv'),
];

/** The system picks the program by the name, so the name decides: a script may begin with the bytes of a picture. */
export function mayOpen(file: string): boolean {
  const extension = extname(file).slice(1).toLowerCase();
  return ALLOWED_FILETYPES_TO_OPEN.includes(extension) || USUAL_EXTENSIONS.includes(extension);
}
