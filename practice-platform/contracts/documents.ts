// Files of contracts: converts uploads and written texts to PDF, and adds the signers' answers to them.
import { createHash } from 'node:crypto';
import { unzipSync, strFromU8 } from 'fflate';
import { Refusal } from '../server/routes.ts';
import { openCanvas } from '../media/drawn-pictures.ts';
import { fontOf, isRtlText, linesOf, setText, type Paragraph } from './paper.ts';
import { countPages, pageSizes, stamped, type Stamp } from './pdf.ts';
import { isAsked, type Contract, type Field, type Values } from './records.ts';

const LARGEST = 40 * 1024 * 1024;

/** Converts any supported file to PDF. */
export async function asPdf(name: string, bytes: Buffer): Promise<{ bytes: Buffer; pages: number }> {
  if (!bytes.length) throw new Refusal(422, 'document_text_missing');
  if (bytes.length > LARGEST) throw new Refusal(413, 'document_size_limit');
  const pdf = await pdfOf(name, bytes);
  return { bytes: pdf, pages: await countPages(pdf) };
}

async function pdfOf(name: string, bytes: Buffer): Promise<Buffer> {
  const [, ending = ''] = /\.(\w+)$/.exec(name.toLowerCase()) ?? [];
  if (ending === 'pdf' || bytes.subarray(0, 5).toString() === '%PDF-') {
    const content = bytes.toString('latin1');
    if (/\/ByteRange\s*\[/.test(content)) throw new Refusal(422, 'upload_unsigned_original');
    if (/\/(JavaScript|Launch)\b/.test(content)) throw new Refusal(422, 'active_document_not_supported');
    return bytes;
  }
  if (ending === 'txt' || ending === 'md') return setWritten(textOf(bytes));
  if (ending === 'html') return setText(paragraphsOf(textOf(bytes)));
  if (ending === 'docx') return setWritten(wordText(bytes));
  throw new Refusal(422, 'document_format_unsupported');
}

function textOf(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw new Refusal(422, 'text_file_requires_utf8');
  }
}

function setWritten(text: string) {
  const paragraphs = text.split(/\n\s*\n/).filter((part) => part.trim());
  if (!paragraphs.length) throw new Refusal(422, 'document_text_missing');
  return setText(paragraphs.map((part) => ({ text: part.trim() })));
}

function wordText(bytes: Buffer): string {
  const entry = openZip(bytes)['word/document.xml'];
  if (!entry) throw new Refusal(422, 'document_format_unsupported');
  const paragraphs = strFromU8(entry).match(/<w:p[ >].*?<\/w:p>/gs) ?? [];
  return paragraphs.map((part) => plain(part.replace(/<w:(br|tab)\/>/g, ' '))).join('\n\n');
}

export function openZip(bytes: Uint8Array): Record<string, Uint8Array> {
  try {
    return unzipSync(bytes);
  } catch {
    return {};
  }
}

export const plain = (markup: string) =>
  markup
    .replace(/<[^>]*>/g, '')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&quot;/g, '"')
    .replace(/&#39;|&apos;/g, "'")
    .replace(/&nbsp;/g, ' ')
    .replace(/&amp;/g, '&');

/** Splits an agreement written in the app into paragraphs. */
export function paragraphsOf(markup: string): Paragraph[] {
  if (/<(script|iframe|object|img|svg|style)\b|\son\w+=/i.test(markup))
    throw new Refusal(422, 'active_document_not_supported');
  const sizes: Record<string, number> = { h1: 1.7, h2: 1.35, h3: 1.15 };
  const pieces = markup.split(/(<\/?(?:p|div|h[1-3]|li|ol|ul|blockquote)\b[^>]*>)/i);
  const open: { tag: string; attributes: string; count: number }[] = [];
  const paragraphs: Paragraph[] = [];
  for (const [at, piece] of pieces.entries()) {
    const [, end, tag = '', attributes = ''] = /^<(\/?)(\w+)([^>]*)>$/.exec(at % 2 ? piece : '') ?? [];
    if (end) open.pop();
    else if (tag) open.push({ tag: tag.toLowerCase(), attributes, count: 0 });
    const text = at % 2 ? '' : plain(piece.replace(/<br\s*\/?>/gi, '\n'));
    if (!text.trim()) continue;
    const inside = open.at(-1);
    const list = open.findLast((one) => one.tag === 'ol' || one.tag === 'ul');
    const isItem = open.some((one) => one.tag === 'li');
    const mark = !isItem || !list ? '' : list.tag === 'ol' ? `${++list.count}. ` : '• ';
    const said = open.findLast((one) => /dir="(rtl|ltr)"/.test(one.attributes))?.attributes ?? '';
    const isRtl = said ? said.includes('"rtl"') : isRtlText(text);
    const align = /text-align:\s*(\w+)/.exec(inside?.attributes ?? '')?.[1];
    paragraphs.push({
      text: mark + text.trim(),
      size: sizes[inside?.tag ?? ''],
      isBold: !!sizes[inside?.tag ?? ''] || /^\s*<(strong|b)\b/i.test(piece),
      isRtl,
      align:
        align === 'center'
          ? 'center'
          : align === (isRtl ? 'left' : 'right') || align === 'end'
            ? 'end'
            : undefined,
    });
  }
  if (!paragraphs.length) throw new Refusal(422, 'document_text_missing');
  return paragraphs;
}

/**
 * The original document with the answers of all who have signed, and with the pictures and links that the business has
 * placed on its pages.
 */
export async function signedFile(contract: Contract, document: string, original: Uint8Array) {
  const { spec, signatures } = contract;
  const sizes = await pageSizes(original);
  const stamps: Stamp[] = [];
  for (const { document_id, image, url, label, ...place } of spec.annotations ?? []) {
    if (document_id !== document) continue;
    const picture = image
      ? await fittedPicture(image, boxSize(place, sizes))
      : await writtenPicture(label, boxSize(place, sizes), '#1a5fb4');
    stamps.push({ ...place, picture, url });
  }
  for (const field of spec.fields) {
    const values = signatures[field.recipient_id]?.values;
    if (field.document_id !== document || !values || !isAsked(field, values)) continue;
    const picture = await answerPicture(field, values, boxSize(field, sizes));
    if (picture) stamps.push({ ...field, picture });
  }
  return stamped(original, stamps);
}

type Size = [width: number, height: number];

const boxSize = (
  { page, width, height }: { page: number; width: number; height: number },
  sizes: Size[],
): Size => [width * sizes[page]![0], height * sizes[page]![1]];

async function answerPicture(field: Field, values: Values, size: Size) {
  const value = values[field.id];
  if (value === undefined || value === '' || value === false) return undefined;
  if (value === true) return writtenPicture('✓', size);
  if (typeof value !== 'object') return writtenPicture(String(value), size);
  const { image, name, text } = value as Record<string, string | undefined>;
  return image ? fittedPicture(image, size) : writtenPicture(name || text || '', size);
}

/** Pixels per point, enough for print. */
const DENSITY = 3;

async function writtenPicture(text: string, [width, height]: Size, color = '#10254d'): Promise<Buffer> {
  const { createCanvas } = await openCanvas();
  const board = createCanvas(Math.ceil(width * DENSITY), Math.ceil(height * DENSITY));
  const pen = board.getContext('2d');
  const isRtl = isRtlText(text);
  let size = Math.min(board.height * 0.66, 14 * DENSITY);
  let lines = linesOf(pen, text, fontOf(size), board.width * 0.96);
  while (size > 4 && lines.length * size * 1.3 > board.height) {
    size *= 0.92;
    lines = linesOf(pen, text, fontOf(size), board.width * 0.96);
  }
  pen.font = fontOf(size);
  pen.fillStyle = color;
  pen.direction = isRtl ? 'rtl' : 'ltr';
  pen.textAlign = isRtl ? 'right' : 'left';
  pen.textBaseline = 'middle';
  const top = (board.height - (lines.length - 1) * size * 1.3) / 2;
  for (const [at, line] of lines.entries())
    pen.fillText(line, board.width * (isRtl ? 0.98 : 0.02), top + at * size * 1.3);
  return board.encode('png');
}

async function fittedPicture(address: string, [width, height]: Size): Promise<Buffer> {
  const { createCanvas, loadImage } = await openCanvas();
  const board = createCanvas(Math.ceil(width * DENSITY), Math.ceil(height * DENSITY));
  const picture = await loadImage(Buffer.from(address.split(',')[1] ?? '', 'base64'));
  const scale = Math.min(board.width / picture.width, board.height / picture.height);
  const [wide, high] = [picture.width * scale, picture.height * scale];
  board.getContext('2d').drawImage(picture, (board.width - wide) / 2, (board.height - high) / 2, wide, high);
  return board.encode('png');
}

/** A separate document that says who signed what and when. */
export function recordOfSigning(contract: Contract, signed: Uint8Array[]): Promise<Buffer> {
  const { spec, signatures, events, reference_code } = contract;
  const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
  return setText([
    { text: 'Record of signing', size: 1.7, isBold: true },
    { text: spec.title, size: 1.2 },
    { text: `Reference: ${reference_code}` },
    ...signed.map((bytes) => ({ text: `SHA-256 ${digest(bytes)}`, size: 0.75 })),
    { text: 'Signatures', size: 1.2, isBold: true },
    ...Object.values(signatures).map(({ signer_name, at }) => ({ text: `${signer_name}, ${at} UTC` })),
    { text: 'Events', size: 1.2, isBold: true },
    ...events.map(({ kind, at }) => ({ text: `${at} UTC  ${kind.replaceAll('_', ' ')}`, size: 0.85 })),
  ]);
}
