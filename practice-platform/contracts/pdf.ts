// Counts, draws, reads and stamps pages of PDF files. Positions are fractions of the displayed page, from its top.
import type { PDFiumDocument, PDFiumLibrary } from '@hyzyla/pdfium';
import { Refusal } from '../server/routes.ts';
import { openCanvas } from '../media/drawn-pictures.ts';

interface Place {
  page: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Stamp extends Place {
  picture: Uint8Array;
  /** Makes the area a link. */
  url?: string;
}

let library: Promise<PDFiumLibrary> | undefined;

async function withDocument<Answer>(
  bytes: Uint8Array,
  use: (file: PDFiumDocument) => Answer | Promise<Answer>,
): Promise<Answer> {
  library ??= import('@hyzyla/pdfium').then(({ PDFiumLibrary }) => PDFiumLibrary.init());
  const opened = await (await library).loadDocument(new Uint8Array(bytes)).catch(() => {
    throw new Refusal(422, 'invalid_pdf');
  });
  try {
    return await use(opened);
  } finally {
    opened.destroy();
  }
}

export const countPages = (bytes: Uint8Array) => withDocument(bytes, (file) => file.getPageCount());

export const textsOf = (bytes: Uint8Array) =>
  withDocument(bytes, (file) => [...file.pages()].map((page) => page.getText()));

/** The width and height of each page in points, as the page is displayed. */
export const pageSizes = (bytes: Uint8Array) =>
  withDocument(bytes, (file) =>
    [...file.pages()].map((page): [number, number] => {
      const { originalWidth, originalHeight } = page.getOriginalSize();
      return [originalWidth, originalHeight];
    }),
  );

interface Drawn {
  width: number;
  height: number;
  /** Red, green, blue and opacity of each pixel. */
  pixels: Uint8ClampedArray;
}

const draw = (bytes: Uint8Array, page: number, wide: number): Promise<Drawn> =>
  withDocument(bytes, async (file) => {
    if (!(page >= 0 && page < file.getPageCount())) throw new Refusal(404, 'Page not found');
    const shown = file.getPage(page);
    const { originalWidth } = shown.getOriginalSize();
    const { width, height, data } = await shown.render({ scale: wide / originalWidth });
    const pixels = new Uint8ClampedArray(data);
    for (let at = 0; at < pixels.length; at += 4)
      [pixels[at], pixels[at + 2]] = [pixels[at + 2]!, pixels[at]!]; // the library gives blue, green, red
    return { width, height, pixels };
  });

export async function drawPage(bytes: Uint8Array, page: number): Promise<Buffer> {
  const { createCanvas, ImageData } = await openCanvas();
  const { width, height, pixels } = await draw(bytes, page, 1100);
  const board = createCanvas(width, height);
  board.getContext('2d').putImageData(new ImageData(pixels, width, height), 0, 0);
  return board.encode('png');
}

/** Finds empty lines to write on, from the top of the page: long, thin, and with nothing right above them. */
export async function blankLines(bytes: Uint8Array, page: number): Promise<Place[]> {
  const { width, height, pixels } = await draw(bytes, page, 800);
  const isInk = (x: number, y: number) => y >= 0 && y < height && pixels[(y * width + x) * 4 + 1]! < 150;
  const found: Place[] = [];
  for (let y = 1; y < height; y++)
    for (let x = 0; x < width; x++) {
      if (!isInk(x, y) || isInk(x, y - 1)) continue;
      const from = x;
      while (x < width && isInk(x, y) && !isInk(x, y - 1)) x++;
      const long = x - from;
      const high = Math.round(height * 0.025);
      const isFree = Array.from({ length: high - 4 }, (_, up) => up + 3).every((up) =>
        [0.1, 0.3, 0.5, 0.7, 0.9].every((share) => !isInk(Math.round(from + long * share), y - up)),
      );
      if (long < width * 0.12 || !isFree) continue;
      found.push({
        page,
        x: from / width,
        y: Math.max(0, (y - high) / height),
        width: long / width,
        height: high / height,
      });
    }
  return found;
}

/** The same file with pictures placed on its pages. */
export async function stamped(bytes: Uint8Array, stamps: Stamp[]): Promise<Buffer> {
  const { PDFDocument, PDFName, PDFString, degrees } = await import('pdf-lib');
  const file = await PDFDocument.load(bytes);
  for (const { page: at, picture, url, x, y, width, height } of stamps) {
    const page = file.getPage(at);
    const box = page.getCropBox();
    const turned = (((page.getRotation().angle % 360) + 360) % 360) as 0 | 90 | 180 | 270;
    const isOnSide = turned % 180 === 90;
    const [wide, high] = isOnSide ? [box.height, box.width] : [box.width, box.height];
    /** Converts a point of the displayed page (right, down) to one in the file. */
    const inFile = (right: number, down: number): [number, number] =>
      ({
        0: [box.x + right, box.y + box.height - down] as [number, number],
        90: [box.x + down, box.y + right] as [number, number],
        180: [box.x + box.width - right, box.y + down] as [number, number],
        270: [box.x + box.width - down, box.y + box.height - right] as [number, number],
      })[turned];
    const [left, bottom] = inFile(x * wide, (y + height) * high);
    page.drawImage(await file.embedPng(picture), {
      x: left,
      y: bottom,
      width: width * wide,
      height: height * high,
      rotate: degrees(turned),
    });
    if (!url) continue;
    const [right, top] = inFile((x + width) * wide, y * high);
    const link = file.context.obj({
      Type: 'Annot',
      Subtype: 'Link',
      Rect: [Math.min(left, right), Math.min(bottom, top), Math.max(left, right), Math.max(bottom, top)],
      Border: [0, 0, 0],
      A: { Type: 'Action', S: 'URI', URI: PDFString.of(url) },
    });
    const links = page.node.lookup(PDFName.of('Annots'));
    const reference = file.context.register(link);
    if (links && 'push' in links) (links as unknown as { push(one: unknown): void }).push(reference);
    else page.node.set(PDFName.of('Annots'), file.context.obj([reference]));
  }
  return Buffer.from(await file.save());
}

/** Creates a file from these pages, each cropped and rotated as given. */
export async function reshaped(
  bytes: Uint8Array,
  shapes: { page: number; turn?: number; crop?: [x: number, y: number, width: number, height: number] }[],
): Promise<Buffer> {
  const { PDFDocument, degrees } = await import('pdf-lib');
  const file = await PDFDocument.load(bytes);
  for (const { page, turn, crop } of shapes) {
    const changed = file.getPage(page);
    if (crop) changed.setCropBox(...crop);
    if (turn) changed.setRotation(degrees(turn));
  }
  return Buffer.from(await file.save());
}

export async function joined(files: Uint8Array[]): Promise<Buffer> {
  const { PDFDocument } = await import('pdf-lib');
  const whole = await PDFDocument.create();
  for (const bytes of files) {
    const part = await PDFDocument.load(bytes);
    for (const page of await whole.copyPages(part, part.getPageIndices())) whole.addPage(page);
  }
  return Buffer.from(await whole.save());
}
