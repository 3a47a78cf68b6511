// Writes texts as PDF pages, in the app's own fonts, since these have Hebrew.
import { openCanvas } from '../media/drawn-pictures.ts';

/** One paragraph. "___" at its end leaves a line to write on. */
export interface Paragraph {
  text: string;
  /** Factor of the normal text size. */
  size?: number;
  isBold?: boolean;
  isRtl?: boolean;
  align?: 'center' | 'end';
}

const MARGIN = 64;
const SIZE = 12;

export const isRtlText = (text: string) => /[\u0590-\u06ff]/.test(text);

export const fontOf = (size: number, isBold = false) => `${isBold ? 600 : 400} ${size}px Inter, Heebo`;

/** Writes the paragraphs into a PDF file. The size of its pages is in points; A4 if missing. */
export async function setText(
  paragraphs: Paragraph[],
  [width, height]: [number, number] = [595, 842],
): Promise<Buffer> {
  const { PDFDocument } = await openCanvas();
  const paper = new PDFDocument();
  let pen = paper.beginPage(width, height);
  let at = MARGIN;
  const room = width - 2 * MARGIN;
  const makeRoom = (needed: number) => {
    if (at + needed <= height - MARGIN) return;
    paper.endPage();
    pen = paper.beginPage(width, height);
    at = MARGIN;
  };

  for (const { text, size = 1, isBold, isRtl = isRtlText(text), align } of paragraphs) {
    const high = SIZE * size * 1.55;
    const start = isRtl ? width - MARGIN : MARGIN;
    const toWrite = /_{3,}\s*$/.test(text);
    for (const line of linesOf(pen, text.replace(/_{3,}\s*$/, ''), fontOf(SIZE * size, isBold), room)) {
      makeRoom(high + (toWrite ? 14 : 0));
      if (toWrite) at += 14;
      pen.font = fontOf(SIZE * size, isBold);
      pen.fillStyle = '#1d1d1f';
      pen.direction = isRtl ? 'rtl' : 'ltr';
      pen.textAlign = align === 'center' ? 'center' : isRtl === (align !== 'end') ? 'right' : 'left';
      const x = align === 'center' ? width / 2 : align === 'end' ? width - start : start;
      pen.fillText(line, x, at + high * 0.75);
      if (toWrite) {
        const from = pen.measureText(line).width + 10;
        const long = Math.min(230, room - from);
        pen.fillRect(isRtl ? start - from - long : start + from, at + high * 0.82, long, 0.8);
      }
      at += high;
    }
    at += SIZE * 0.7;
  }
  paper.endPage();
  return paper.close();
}

/** Anything that can measure a text. */
type Pen = Pick<CanvasRenderingContext2D, 'font' | 'measureText'>;

/** Breaks a text into lines that fit `room`. Its own line breaks stay. */
export function linesOf(pen: Pen, text: string, font: string, room: number): string[] {
  pen.font = font;
  return text.split('\n').flatMap((whole) => {
    const lines = [''];
    for (const word of whole.split(/\s+/)) {
      const longer = `${lines.at(-1)} ${word}`.trim();
      if (pen.measureText(longer).width > room && lines.at(-1)) lines.push(word);
      else lines[lines.length - 1] = longer;
    }
    return lines;
  });
}
