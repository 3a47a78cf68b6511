// Small builders for word-processing files, workbooks and presentations, with only the parts that a reader uses.
import { zipSync } from 'fflate';
import { DAY_MS } from '../../app/src/shared/durations.ts';

type Entries = Record<string, string | Uint8Array>;

/** Makes a zip archive. With level 0 its entries are stored uncompressed. */
export function zip(entries: Entries, level: 0 | 1 = 1): Buffer {
  const files = Object.entries(entries).map(([name, content]) => [name, Buffer.from(content)] as const);
  return Buffer.from(zipSync(Object.fromEntries(files), { level }));
}

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

export const each = <Item>(items: Item[], write: (item: Item, at: number) => string) =>
  items.map(write).join('');

export const numbers = (count: number) => Array.from({ length: count }, (_, at) => at + 1);

/** The list of an office file's parts. Each part's path is also its id. */
const relationships = (targets: string[]) =>
  `<Relationships>${each(targets, (target) => `<Relationship Id="${target}" Target="${target}"/>`)}</Relationships>`;

const table = (prefix: string, rows: string[][], cell: (text: string) => string) =>
  `<${prefix}:tbl>${each(
    rows,
    (row) =>
      `<${prefix}:tr>${each(row, (text) => `<${prefix}:tc>${cell(text)}</${prefix}:tc>`)}</${prefix}:tr>`,
  )}</${prefix}:tbl>`;

export const word = {
  run: (text: string, properties = '') =>
    `<w:r><w:rPr>${properties}</w:rPr><w:t>${escaped(text)}</w:t></w:r>`,
  runs: (...runs: string[]) => `<w:p>${runs.join('')}</w:p>`,
  paragraph: (text: string, style = 'Normal'): string =>
    word.runs(`<w:pPr><w:pStyle w:val="${style}"/></w:pPr>`, word.run(text)),
  table: (rows: string[][]): string => table('w', rows, (text) => word.paragraph(text)),
  picture: (name: string) => `<w:r><w:drawing><a:blip r:embed="media/${name}"/></w:drawing></w:r>`,
  file: (body: string[], pictures: Entries = {}) =>
    zip({
      'word/document.xml': `<?xml version="1.0"?><w:document><w:body>${body.join('')}</w:body></w:document>`,
      'word/_rels/document.xml.rels': relationships(Object.keys(pictures).map((name) => `media/${name}`)),
      ...inFolder('word/media', pictures),
    }),
};

export const slide = {
  paragraph: (text: string) => `<a:p><a:r><a:t>${escaped(text)}</a:t></a:r></a:p>`,
  shape: (placeholder: string, ...lines: string[]): string =>
    `<p:sp><p:ph type="${placeholder}"/><p:txBody>${each(lines, slide.paragraph)}</p:txBody></p:sp>`,
  table: (rows: string[][]): string => table('a', rows, slide.paragraph),
  picture: (name: string) => `<p:pic><a:blip r:embed="../media/${name}"/></p:pic>`,
  file(slides: string[], pictures: Entries = {}) {
    const entries = inFolder('ppt/media', pictures);
    const targets = relationships(Object.keys(pictures).map((name) => `../media/${name}`));
    for (const [at, shapes] of slides.entries()) {
      entries[`ppt/slides/slide${at + 1}.xml`] = `<p:sld>${shapes}</p:sld>`;
      entries[`ppt/slides/_rels/slide${at + 1}.xml.rels`] = targets;
    }
    return zip(entries);
  },
};

const FORMATS = 'http://schemas.openxmlformats.org';
const PACKAGE = `${FORMATS}/package/2006`;
const RELATIONS = `${FORMATS}/officeDocument/2006/relationships`;
const SHEETS = `xmlns="${FORMATS}/spreadsheetml/2006/main"`;
const SHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

const typedRelationships = (parts: (readonly [type: string, target: string])[]) =>
  `<Relationships xmlns="${PACKAGE}/relationships">${each(
    parts,
    ([type, target], at) =>
      `<Relationship Id="rId${at + 1}" Type="${RELATIONS}/${type}" Target="${target}"/>`,
  )}</Relationships>`;

/** Column names: A to Z, then AA. */
const columnName = (at: number): string =>
  (at < 26 ? '' : columnName(Math.floor(at / 26) - 1)) + String.fromCharCode(65 + (at % 26));

/** A date as workbooks store it, in days. */
const daysUntil = (date: Date) => date.getTime() / DAY_MS + 25_569;

/** Style 1 is for dates. */
const STYLES = `<styleSheet ${SHEETS}><fonts><font/></fonts><fills><fill/></fills><borders><border/></borders><cellStyleXfs><xf/></cellStyleXfs><cellXfs><xf/><xf numFmtId="14" applyNumberFormat="1"/></cellXfs></styleSheet>`;

/** Workbooks are complete, because owners save them, and spreadsheet programs don't open incomplete ones. */
export const workbook = {
  rows: (rows: (string | number | Date)[][]) =>
    each(rows, (row, below) => {
      const cells = each(row, (value, beside) => {
        const place = `${columnName(beside)}${below + 1}`;
        if (value instanceof Date) return `<c r="${place}" s="1"><v>${daysUntil(value)}</v></c>`;
        return typeof value === 'number'
          ? `<c r="${place}" t="n"><v>${value}</v></c>`
          : `<c r="${place}" t="inlineStr"><is><t>${escaped(value)}</t></is></c>`;
      });
      return `<row r="${below + 1}">${cells}</row>`;
    }),
  /** `sheets` contains the rows by sheet name, `strings` the content of each shared string. */
  file(sheets: Record<string, string>, strings: string[] = [], level: 0 | 1 = 1) {
    const all = Object.entries(sheets).map(([name, rows], at) => ({
      name,
      rows,
      part: `worksheets/sheet${at + 1}.xml`,
    }));
    const list = each(
      all,
      ({ name }, at) => `<sheet name="${escaped(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`,
    );
    const parts = [
      ...all.map(({ part }) => ['worksheet', part] as const),
      ['sharedStrings', 'sharedStrings.xml'] as const,
      ['styles', 'styles.xml'] as const,
    ];
    const types = each(
      parts,
      ([type, part]) => `<Override PartName="/xl/${part}" ContentType="${SHEET_TYPE}.${type}+xml"/>`,
    );
    const entries: Entries = {
      '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${SHEET_TYPE}.sheet.main+xml"/>${types}</Types>`,
      '_rels/.rels': typedRelationships([['officeDocument', 'xl/workbook.xml']]),
      'xl/workbook.xml': `<workbook ${SHEETS} xmlns:r="${RELATIONS}"><sheets>${list}</sheets></workbook>`,
      'xl/_rels/workbook.xml.rels': typedRelationships(parts),
      'xl/sharedStrings.xml': `<sst ${SHEETS}>${each(strings, (string) => `<si>${string}</si>`)}</sst>`,
      'xl/styles.xml': STYLES,
    };
    for (const { part, rows } of all) {
      entries[`xl/${part}`] = `<worksheet ${SHEETS}><sheetData>${rows}</sheetData></worksheet>`;
    }
    return zip(entries, level);
  },
};

const inFolder = (folder: string, entries: Entries): Entries =>
  Object.fromEntries(Object.entries(entries).map(([name, content]) => [`${folder}/${name}`, content]));
