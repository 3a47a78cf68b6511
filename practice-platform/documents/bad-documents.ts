// Files that are broken, or made to exhaust a reader's memory. None is larger than about 2 MB.
import { constants, deflateRawSync } from 'node:zlib';
import { chartPicture } from './chart-picture.ts';
import { numbers, word, zip } from './office-files.ts';

const MIB = 1024 * 1024;

export const badDocuments = {
  'Broken.docx': () => 'This is no archive at all.',
  'Encrypted.docx': () => zipOfPacked({ 'word/document.xml': Buffer.alloc(512, 0xff) }),
  /** Contains one part of 2 GiB. */
  'Endless.docx': () => zipOfPacked({ 'word/document.xml': packedBlanks(2048) }),
  /** Contains 60 parts, each just below the size that the app accepts for one part. */
  'Endless.pptx'() {
    const part = packedBlanks(39);
    return zipOfPacked(Object.fromEntries(numbers(60).map((at) => [`ppt/slides/slide${at}.xml`, part])));
  },
  /** Contains one picture of 5 MiB, 1,500 times. */
  'Same picture.docx': () =>
    word.file([word.paragraph('Again and again', 'Title'), word.runs(word.picture('a.png')).repeat(1500)], {
      'a.png': Buffer.concat([chartPicture()], 5 * MIB),
    }),
};

/**
 * Compresses this many mebibytes of spaces without holding them all in memory: a compressed block that doesn't refer to
 * earlier ones can be repeated.
 */
function packedBlanks(mebibytes: number): Buffer {
  const block = deflateRawSync(Buffer.alloc(MIB, ' '), { finishFlush: constants.Z_FULL_FLUSH });
  return Buffer.concat([...Array<Buffer>(mebibytes).fill(block), deflateRawSync('')]);
}

/** An archive whose entries are larger than the sizes that it states for them. */
function zipOfPacked(entries: Record<string, Buffer>): Buffer {
  const archive = zip(entries, 0);
  let at = archive.readUInt32LE(archive.length - 6);
  for (const name of Object.keys(entries)) {
    const deflated = 8;
    archive.writeUInt16LE(deflated, at + 10);
    archive.writeUInt16LE(deflated, archive.readUInt32LE(at + 42) + 8);
    at += 46 + name.length;
  }
  return archive;
}
