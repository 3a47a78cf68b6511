// What the builder has made, as files that can be opened: images, clips, recordings and documents.
import { extname } from 'node:path';
import { cakePicture } from '../core/pictures.ts';
import { sampleClip } from '../media/sample-clip.ts';
import { speechFile } from '../media/speech.ts';
import { Refusal, type Reply } from '../server/routes.ts';

const SPOKEN =
  'Good morning from the bakery. We are open from Sunday to Thursday, from seven in the morning to six in the evening. On Friday we close at two. ' +
  'To order ahead, send us a message before noon. Your bread will wait for you on the next morning. Thank you, and see you soon.';

let spoken: Promise<Buffer> | undefined;

/** Files whose name begins with "missing" don't exist. */
export async function madeFile(name: string): Promise<Reply> {
  if (name.startsWith('missing')) throw new Refusal(404, 'No such file');
  switch (extname(name)) {
    case '.png':
      return { headers: { 'content-type': 'image/png' }, body: cakePicture(name) };
    case '.webm':
      return { headers: { 'content-type': 'video/webm' }, body: sampleClip() };
    case '.wav':
      return { headers: { 'content-type': 'audio/wav' }, body: await (spoken ??= speechFile(SPOKEN)) };
    case '.pdf':
      return { headers: { 'content-type': 'application/pdf' }, body: onePage('Price list for the spring') };
    default:
      throw new Refusal(404, 'No such file');
  }
}

/** A PDF with a single line of text. */
function onePage(text: string): string {
  const content = `BT /F1 28 Tf 72 740 Td (${text}) Tj ET`;
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ].map((object, at) => `${at + 1} 0 obj${object}endobj\n`);
  let at = '%PDF-1.4\n'.length;
  const places = objects.map((object) => {
    const place = String(at).padStart(10, '0');
    at += object.length;
    return `${place} 00000 n \n`;
  });
  return `%PDF-1.4\n${objects.join('')}xref\n0 6\n0000000000 65535 f \n${places.join('')}trailer<</Size 6/Root 1 0 R>>\nstartxref\n${at}\n%%EOF`;
}
