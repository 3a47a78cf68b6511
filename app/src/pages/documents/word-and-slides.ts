// The body of a word-processing document and the slides of a presentation: paragraphs, tables and pictures in their order.
import type { Block, Paragraph, Run } from '../../shared/document-blocks.ts';
import { MAX_BLOCKS, MAX_ROWS, MAX_SLIDES } from './limits.ts';
import { picturesOf, type Pictures } from './pictures.ts';
import { readPart, relsOf, type Tag } from './xml-parts.ts';
import type { Archive } from './zip.ts';

export const wordBody = (archive: Archive) => flow(archive, 'word/document.xml', picturesOf(archive));

/** In the order of their numbers. */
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
  const table = tableReader((rows) => blocks.push({ t: 'table', rows }));
  let paragraph: Paragraph | undefined;
  let run: Omit<Run, 'x'> | undefined;
  let inText = false;
  let inTitle = false;

  function open(tag: Tag) {
    const { name, local, attributes } = tag;
    if (name === 'p:sp') inTitle = false;
    else if (name === 'p:ph') inTitle = /title/i.test(attributes.type ?? '');
    else if (isParagraph(tag)) paragraph = { t: inTitle ? 'h1' : 'p', runs: [] };
    else if (local === 'r') run = {};
    else if (local === 't') inText = true;
    else if (local === 'pStyle' && paragraph) paragraph.t = typeOfStyle(attributes['w:val']) ?? paragraph.t;
    else if (local === 'numPr' && paragraph?.t === 'p') paragraph.t = 'li';
    else if (name === 'w:b' && run) run.b = isOn(tag);
    else if (name === 'w:i' && run) run.i = isOn(tag);
    else if (name === 'a:rPr' && run && attributes.b === '1') run.b = true;
    else if (local === 'br' && run) paragraph?.runs.push({ x: '\n' });
    else if (local === 'tab' && run) paragraph?.runs.push({ x: ' ' });
    else if (local === 'blip') putPicture(targets.get(attributes['r:embed']));
    else table.open(tag);
  }

  function close(tag: Tag) {
    if (isParagraph(tag)) endParagraph();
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

  readPart(archive, part, { open, close, text: (x) => inText && paragraph?.runs.push({ x, ...run }) });
  return blocks;
}

/** Only the outermost table has rows and cells; the paragraphs of one inside it are lines of the cell that holds it. */
function tableReader(put: (rows: string[][]) => void) {
  let depth = 0;
  let rows: string[][] = [];
  let cell: string[] | undefined;
  return {
    /** The lines of the cell that is being read. */
    cell: () => cell,
    open({ local }: Tag) {
      if (local === 'tbl') depth++;
      else if (local === 'tr' && depth === 1) rows.push([]);
      else if (local === 'tc' && depth === 1) cell = [];
    },
    close({ local }: Tag) {
      if (local === 'tc' && depth === 1 && cell) {
        rows.at(-1)?.push(cell.join('\n'));
        cell = undefined;
      } else if (local === 'tbl' && --depth === 0 && rows.length) {
        put(rows.slice(0, MAX_ROWS));
        rows = [];
      }
    },
  };
}

const isParagraph = ({ name, isSelfClosing }: Tag) => (name === 'w:p' || name === 'a:p') && !isSelfClosing;

const isOn = ({ attributes }: Tag) => !['0', 'false', 'none'].includes(attributes['w:val'] ?? '');

/** Documents written in Hebrew name their heading styles by a bare number. */
function typeOfStyle(style = ''): Paragraph['t'] | undefined {
  if (/^(title|heading1|1)$/i.test(style)) return 'h1';
  if (/^(subtitle|heading2|2)$/i.test(style)) return 'h2';
  if (/^(heading\d|[3-6])$/i.test(style)) return 'h3';
  return /list/i.test(style) ? 'li' : undefined;
}
