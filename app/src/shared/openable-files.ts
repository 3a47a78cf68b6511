// Which saved files one click may hand to their program. Any other could itself be a program, or carry a script as
// web pages and SVG drawings do, and is only shown in its folder.

const documents = 'pdf doc docx xls xlsx ppt pptx odt ods odp rtf csv txt md';
const pictures = 'png jpg jpeg gif webp avif bmp tif tiff heic heif';
const sounds = 'mp3 wav m4a aac ogg oga opus flac';
const videos = 'mp4 m4v mov webm mkv avi mpg mpeg ogv';

const endings = [documents, pictures, sounds, videos].flatMap((kind) => kind.split(' '));

export function opensWithItsProgram(fileName: string): boolean {
  const name = fileName.toLowerCase();
  return endings.some((ending) => name.endsWith(`.${ending}`));
}
