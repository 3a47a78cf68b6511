// Reads the body of a text document and the slides of a presentation into paragraphs, tables and pictures.
import type { Block, Paragraph, Run } from '../../shared/document-blocks.ts';
import { firstRows, MAX_BLOCKS, MAX_COLS, MAX_SLIDES } from './limits.ts';
import { picturesOf, type Pictures } from './pictures.ts';
import { readPart, relsOf, type PartReader, type Tag } from './xml-parts.ts';
import type { Archive } from '../../foundation/zip.ts';

export const wordBody = (archive: Archive) => flow(archive, 'word/document.xml', picturesOf(archive));

/** The slides, sorted by their numbers. */
export function slides(archive: Archive): Block[] {
  const pictures = picturesOf(archive);
  return archive.names
    .map((part) => ({ part, number: Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(part)?.[1]) }))
    .filter(({ number }) => !Number.isNaN(number))
    .sort((one, other) => one.number - other.number)
    .slice(0, MAX_SLIDES)
    .map(({ part }) => ({ t: 'slide', items: flow(archive, part, pictures) }));
}

function flow(archive: Archive, part: string, pictures: Pictures): Block[] {
  const targets = relsOf(archive, part);
  const blocks: Block[] = [];
  const table = tableReader((rows) => blocks.push({ t: 'table', ...firstRows(rows) }));
  let paragraph: Paragraph | undefined;
  let run: Omit<Run, 'x'> | undefined;
  let inText = false;
  let inTitle = false;
  /** The paragraphs around open text boxes. A text box lies inside a paragraph, which continues after it. */
  const anchors: { paragraph?: Paragraph; run?: typeof run }[] = [];

  function open(tag: Tag) {
    const { name, local, attributes } = tag;
    if (local === 'txbxContent') anchors.push({ paragraph, run });
    else if (name === 'p:sp') inTitle = false;
    else if (name === 'p:ph') inTitle = /title/i.test(attributes.type ?? '');
    else if (isParagraph(tag)) paragraph = { t: inTitle ? 'h1' : 'p', runs: [] };
    else if (local === 'r') run = {};
    else if (local === 't') inText = true;
    else if (local === 'pStyle' && paragraph) paragraph.t = typeOfStyle(attributes['w:val']) ?? paragraph.t;
    else if (local === 'numPr' && paragraph?.t === 'p') paragraph.t = 'li';
    else if (name === 'w:b' && run) run.b = isOn(tag);
    else if (name === 'w:i' && run) run.i = isOn(tag);
    else if (name === 'a:rPr' && run && attributes.b === '1') run.b = true;
    else if (local === 'br' && (run || name === 'a:br')) paragraph?.runs.push({ x: '\n' });
    else if (local === 'tab' && run) paragraph?.runs.push({ x: ' ' });
    else if (local === 'blip') putPicture(targets.get(attributes['r:embed']));
    else table.open(tag);
  }

  function close(tag: Tag) {
    if (isParagraph(tag)) endParagraph();
    else if (tag.local === 'txbxContent') ({ paragraph, run } = anchors.pop() ?? {});
    else if (tag.local === 'r') run = undefined;
    else if (tag.local === 't') inText = false;
    else table.close(tag);
  }

  function endParagraph() {
    if (paragraph?.runs.some(({ x }) => x.trim())) {
      const cell = table.cell();
      if (cell) cell.push(paragraph.runs.map(({ x }) => x).join(''));
      else if (blocks.length < MAX_BLOCKS) blocks.push(paragraph);
    }
    paragraph = undefined;
  }

  function putPicture(name: string | undefined) {
    const src = name && !table.cell() && blocks.length < MAX_BLOCKS && pictures(name);
    if (src) blocks.push({ t: 'img', src });
  }

  const text = (x: string) => inText && paragraph?.runs.push({ x, ...run });
  readPart(archive, part, withoutAlternatives({ open, close, text }));
  return blocks;
}

/** A text box is stored in several versions, for newer and older programs. Reads only the first that isn't empty. */
function withoutAlternatives(reader: PartReader): PartReader {
  /** The number of texts and pictures so far; `readBefore` is that number at the start of each open set of versions. */
  let read = 0;
  const readBefore: number[] = [];
  let skippedDepth = 0;
  return {
    open(tag) {
      const isFurtherForm = /^(Choice|Fallback)$/.test(tag.local) && read > (readBefore.at(-1) ?? read);
      if (skippedDepth || isFurtherForm) return void skippedDepth++;
      if (tag.local === 'AlternateContent') readBefore.push(read);
      else if (tag.name === 'w:t' || tag.name === 'a:t' || tag.local === 'blip') read++;
      reader.open(tag);
    },
    close(tag) {
      if (skippedDepth) return void skippedDepth--;
      if (tag.local === 'AlternateContent') readBefore.pop();
      reader.close?.(tag);
    },
    text: (text) => skippedDepth || reader.text?.(text),
  };
}

/** Reads tables. The paragraphs of a table inside a cell become lines of that cell. */
function tableReader(put: (rows: string[][]) => void) {
  let depth = 0;
  let rows: string[][] = [];
  let cell: string[] | undefined;
  /** The further columns that a merged cell covers. Text documents leave them out, slides have cells for them. */
  let covered = 0;
  function leaveEmpty(columns: number) {
    const row = rows.at(-1) ?? [];
    for (let left = columns; left > 0 && row.length < MAX_COLS; left--) row.push('');
  }
  return {
    /** The lines of the current cell; undefined outside tables. */
    cell: () => cell,
    open({ local, attributes }: Tag) {
      if (local === 'tbl') depth++;
      else if (local === 'tr' && depth === 1) rows.push([]);
      else if (local === 'tc' && depth === 1) cell = [];
      else if (local === 'gridSpan' && depth === 1) covered = Number(attributes['w:val']) - 1;
      else if (local === 'gridBefore' && depth === 1) leaveEmpty(Number(attributes['w:val']));
    },
    close({ local }: Tag) {
      if (local === 'tc' && depth === 1 && cell) {
        rows.at(-1)?.push(cell.join('\n'));
        leaveEmpty(covered);
        cell = undefined;
        covered = 0;
      } else if (local === 'tbl' && --depth === 0 && rows.length) {
        put(rows);
        rows = [];
      }
    },
  };
}

const isParagraph = ({ name, isSelfClosing }: Tag) => (name === 'w:p' || name === 'a:p') && !isSelfClosing;

const isOn = ({ attributes }: Tag) => !['0', 'false', 'none'].includes(attributes['w:val'] ?? '');

/** The kind of paragraph that a style stands for. Hebrew documents call the styles of headings "1" to "6". */
function typeOfStyle(style = ''): Paragraph['t'] | undefined {
  if (/^(title|heading1|1)$/i.test(style)) return 'h1';
  if (/^(subtitle|heading2|2)$/i.test(style)) return 'h2';
  if (/^(heading\d|[3-6])$/i.test(style)) return 'h3';
  return /list/i.test(style) ? 'li' : undefined;
}
