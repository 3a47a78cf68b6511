// The types of saved files that open with one click. Other files are only shown in their folder, since they could be
// programs or contain scripts, as web pages and SVG drawings do.

const documents = 'pdf doc docx xls xlsx ppt pptx odt ods odp rtf csv txt md';
const pictures = 'png jpg jpeg gif webp avif bmp tif tiff heic heif';
const sounds = 'mp3 wav m4a aac ogg oga opus flac';
const videos = 'mp4 m4v mov webm mkv avi mpg mpeg ogv';

const endings = [documents, pictures, sounds, videos].flatMap((kind) => kind.split(' '));

export function opensWithItsProgram(fileName: string): boolean {
  const name = fileName.toLowerCase();
  return endings.some((ending) => name.endsWith(`.${ending}`));
}
