import { describe, expect, test } from 'vitest';
import { practiceDocument } from '../../../../practice-platform/documents/index.ts';
import {
  each,
  numbers,
  slide,
  word,
  workbook,
  zip,
} from '../../../../practice-platform/documents/office-files.ts';
import { parse } from './parse.ts';

const MIB = 1024 * 1024;
const body = (...file: Parameters<typeof word.file>) => parse(word.file(...file), 'docx').blocks;
const sheets = (...file: Parameters<typeof workbook.file>) => parse(workbook.file(...file), 'xlsx').blocks;
const plain = (x: string, t = 'p') => ({ t, runs: [{ x }] });

describe('a word-processing body', () => {
  test('styles and numbering give headings and list items', () => {
    const styles = ['Title', 'heading1', 'Heading2', 'Subtitle', 'Heading7', '3', 'ListParagraph', 'Quote'];
    const numbered = (style: string) => word.runs(`<w:pStyle w:val="${style}"/><w:numPr/>`, word.run('x'));
    const blocks = body([each(styles, (style) => word.paragraph('x', style)), numbered('a'), numbered('2')]);
    expect(blocks.map(({ t }) => t).join(' ')).toBe('h1 h1 h2 h2 h3 h3 li p li h2');
  });

  test('runs keep their marks; blank paragraphs, deleted text and comments are left out', () => {
    expect(
      body([
        word.runs(
          '<w:pPr><w:tabs><w:tab/></w:tabs><w:rPr><w:b/></w:rPr></w:pPr>',
          word.run('a', '<w:b/><w:i/>'),
        ),
        word.runs(word.run('b', "<w:b w:val='false'/>"), '<w:r><w:b/><w:br/><w:tab/></w:r>'),
        word.paragraph('  ') + word.runs('<w:r><w:br/></w:r>') + '<w:p/>',
        word.runs('<w:r><w:delText>gone</w:delText><!-- <w:t>no</w:t> --><w:t>&lt;&#x5d0;&nbsp;</w:t></w:r>'),
      ]),
    ).toEqual([
      { t: 'p', runs: [{ x: 'a', b: true, i: true }] },
      { t: 'p', runs: [{ x: 'b', b: false }, { x: '\n' }, { x: ' ' }] },
      plain('<א&nbsp;'),
    ]);
  });

  test('a picture stands before its paragraph; one that is too large, missing or no picture is left out', () => {
    const pictures = { 'a.PNG': 'abc', 'large.png': Buffer.alloc(6 * MIB), 'drawing.svg': '<svg/>' };
    const all = each([...Object.keys(pictures), 'missing.png'], word.picture);
    expect(body([word.runs(word.run('A'), all, word.run('B'))], pictures)).toEqual([
      { t: 'img', src: 'data:image/png;base64,YWJj' },
      { t: 'p', runs: [{ x: 'A' }, { x: 'B' }] },
    ]);
  });

  test('a table inside a cell becomes lines of that cell', () => {
    const inner = word.paragraph('before') + word.table([['a', 'b']]) + word.paragraph('after');
    const outer = `<w:tbl><w:tr><w:tc>${inner}</w:tc><w:tc>${word.paragraph('next')}</w:tc></w:tr></w:tbl>`;
    expect(body([outer, word.table([['second']]), word.paragraph('end')])).toEqual([
      { t: 'table', rows: [['before\na\nb\nafter', 'next']] },
      { t: 'table', rows: [['second']] },
      plain('end'),
    ]);
  });

  test('a text box is shown once, and the paragraph that anchors it keeps its words', () => {
    const box = `<w:txbxContent>${word.paragraph('box')}</w:txbxContent>`;
    const anchor = (choice: string) =>
      word.runs(
        word.run('A'),
        `<w:r><mc:AlternateContent><mc:Choice>${choice}</mc:Choice><mc:Fallback>${box}</mc:Fallback></mc:AlternateContent></w:r>`,
        word.run('B'),
      );
    const shown = [plain('box'), { t: 'p', runs: [{ x: 'A' }, { x: 'B' }] }];
    expect(body([anchor(box), anchor('<w:drawing/>')])).toEqual([...shown, ...shown]);
  });

  test('cells after a merged one stay in their columns', () => {
    const cell = (text: string, span = 1) =>
      `<w:tc><w:tcPr><w:gridSpan w:val="${span}"/></w:tcPr>${word.paragraph(text)}</w:tc>`;
    const rows = [cell('Total', 2) + cell('9'), `<w:trPr><w:gridBefore w:val="2"/></w:trPr>${cell('7')}`];
    expect(body([`<w:tbl>${each(rows, (row) => `<w:tr>${row}</w:tr>`)}</w:tbl>`])).toEqual([
      {
        t: 'table',
        rows: [
          ['Total', '', '9'],
          ['', '', '7'],
        ],
      },
    ]);
  });
});

test('a line break on a slide keeps two words apart', () => {
  const lines = '<a:p><a:r><a:t>Rye</a:t></a:r><a:br><a:rPr/></a:br><a:r><a:t>Spelt</a:t></a:r></a:p>';
  expect(parse(zip({ 'ppt/slides/slide1.xml': lines }), 'pptx').blocks).toEqual([
    { t: 'slide', items: [{ t: 'p', runs: [{ x: 'Rye' }, { x: '\n' }, { x: 'Spelt' }] }] },
  ]);
});

test('slides come in the order of their numbers, with titles as headings', () => {
  const one =
    slide.shape('subTitle', 'one') + '<p:sp><a:p><a:r><a:rPr b="1"/><a:t>bold</a:t></a:r></a:p></p:sp>';
  const file = zip({
    'ppt/slides/slide10.xml': slide.shape('body', 'ten'),
    'ppt/slides/slide2.xml': '<a:blip r:embed="r1"/>',
    'ppt/slides/_rels/slide2.xml.rels': '<Relationship Id="r1" Target="/ppt/media/a.gif"/>',
    'ppt/media/a.gif': 'abc',
    'ppt/slides/slide1.xml': `<p:sld>${one}</p:sld>`,
  });
  expect(parse(file, 'pptx').blocks).toEqual([
    { t: 'slide', items: [plain('one', 'h1'), { t: 'p', runs: [{ x: 'bold', b: true }] }] },
    { t: 'slide', items: [{ t: 'img', src: 'data:image/gif;base64,YWJj' }] },
    { t: 'slide', items: [plain('ten')] },
  ]);
});

test('cells stand in their columns, and empty rows and sheets close up', () => {
  const rows = `<row><c r="A1" t="s"><v>1</v></c><c r="C1"><f>1+1</f><v>2</v></c><c r="AO1"><v>41</v></c></row>
    <row/><row><c r="A3" t="s"><v>9</v></c><c r="B3" t="s"/></row>
    <row><c r="B4" t="inlineStr"><is><t>in</t></is></c><c><v>45000</v></c></row>`;
  expect(sheets({ Empty: '', 'P&L': rows }, ['<t>no</t>', '<r><t>a</t></r> <r><t>b</t></r>'])).toEqual([
    {
      t: 'sheet',
      name: 'P&L',
      rows: [
        ['ab', '', '2'],
        ['', 'in', '45000'],
      ],
    },
  ]);
});

test('values are shown as the sheet’s own formats do, in the owner’s language', () => {
  const value = (v: number, s: number, t = 'n') => `<c s="${s}" t="${t}"><v>${v}</v></c>`;
  const row = value(46090, 1) + value(0.19, 2) + value(1, 0, 'b') + value(1240.5, 3) + value(46090, 4);
  const styles = `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="d mmmm yyyy"/></numFmts>
    <cellStyleXfs><xf numFmtId="1"/></cellStyleXfs>
    <cellXfs><xf/><xf numFmtId="164"/><xf numFmtId="9"/><xf numFmtId="4"/><xf numFmtId="14"/></cellXfs></styleSheet>`;
  const file = (date1904 = 0) =>
    zip({
      'xl/workbook.xml': `<workbook><workbookPr date1904="${date1904}"/><sheet r:id="r1"/></workbook>`,
      'xl/_rels/workbook.xml.rels': '<Relationship Id="r1" Target="sheet.xml"/>',
      'xl/sheet.xml': `<row>${row}</row>`,
      'xl/styles.xml': styles,
    });
  const shown = (...[bytes, language]: [Buffer, string]) => {
    const [sheet] = parse(bytes, 'xlsx', language).blocks;
    return sheet && 'rows' in sheet && sheet.rows[0];
  };
  expect(shown(file(), 'en')).toEqual(['9 March 2026', '19%', 'TRUE', '1,240.50', '3/9/2026']);
  expect(shown(file(), 'de')).toEqual(['9 März 2026', '19%', 'WAHR', '1.240,50', '09.03.2026']);
  expect(shown(file(1), 'en')).toContain('10 March 2030');
});

test.each([
  [
    '\uFEFFa,"b, ""c""\nd"\r\n,\n\ne,',
    [
      ['a', 'b, "c"\nd'],
      ['e', ''],
    ],
  ],
  [
    'a,b\tc\nd\te',
    [
      ['a,b', 'c'],
      ['d', 'e'],
    ],
  ],
  ['a,b\nc\td', [['a', 'b'], ['c\td']]],
  ['sep=;\r\na,b\r\n1;2', [['a,b'], ['1', '2']]],
  [
    '5" pipe,2\nnext,3',
    [
      ['5" pipe', '2'],
      ['next', '3'],
    ],
  ],
  [
    'Müller, Anna;1.240,50\n"a;b";2',
    [
      ['Müller, Anna', '1.240,50'],
      ['a;b', '2'],
    ],
  ],
  ['', []],
])('separated values: %j', (text, rows) => {
  expect(parse(Buffer.from(text), 'csv').blocks).toEqual([{ t: 'sheet', name: '', rows }]);
});

test('a text is its lines with their own blanks', () => {
  const text = '  one\r\n \ntwo';
  expect(parse(Buffer.from(`\uFEFF${text}`), 'md')).toEqual({
    kind: 'md',
    text,
    blocks: [plain('  one'), plain('two')],
  });
});

describe('limits', () => {
  test('of blocks, rows, columns, slides and characters', () => {
    const wide = numbers(400).map(() => numbers(50));
    const cutTable = [{ rows: numbers(300).map(() => numbers(40).map(String)), allRows: 400 }];
    expect(sheets({ a: workbook.rows(wide) })).toMatchObject(cutTable);
    expect(parse(Buffer.from(wide.join('\n')), 'csv').blocks).toMatchObject(cutTable);
    expect(sheets({ a: workbook.rows(numbers(4000).map(() => numbers(9))) })).toMatchObject([
      { allRows: 4000 },
    ]);
    expect(body([word.paragraph('x').repeat(1600)])).toHaveLength(1500);
    expect(parse(slide.file(numbers(90).map(String)), 'pptx').blocks).toHaveLength(80);
    const { text, blocks } = parse(Buffer.from('line\n'.repeat(50_000)), 'txt');
    expect([text?.length, blocks.length]).toEqual([200_000, 1500]);
  });

  test('a repeated picture is shown only as often as the budget holds', () => {
    const { blocks } = parse(practiceDocument('Same picture.docx'), 'docx');
    expect(blocks.map(({ t }) => t)).toEqual(['h1', ...Array(6).fill('img')]);
  });

  test('what the window could not draw is left out', () => {
    const first = word.paragraph('first');
    const endless = word.runs(word.run('x'.repeat(2_000_000)), word.run('more'));
    expect(body([endless])).toEqual([plain(`${'x'.repeat(20_000)}…`)]);
    expect(body([first, word.table([numbers(100).map(String), ...Array(299).fill(['x'])])])).toHaveLength(1);
    expect(body([word.table([['x']]).repeat(3000)])).toHaveLength(2000);
    const kept = [...Array(3).fill(5001), 4998, ...Array(96).fill(101)];
    const [wide] = body([word.table([Array(200).fill('x'.repeat(6000))])]);
    expect(wide && 'rows' in wide && wide.rows[0]?.map(({ length }) => length)).toEqual(kept);
    const oneStringEverywhere = `<row>${'<c t="s"><v>0</v></c>'.repeat(40)}</row>`.repeat(300);
    expect(sheets({ a: oneStringEverywhere }, [`<t>${'x'.repeat(MIB)}</t>`])).toEqual([]);
  });

  test.each([
    ['Broken.docx', 'docx', 'not a zip'],
    ['Encrypted.docx', 'docx', 'invalid block type'],
    ['Endless.docx', 'docx', 'word/document.xml is too large'],
    ['Endless.pptx', 'pptx', 'ppt/slides/slide6.xml is too large'],
  ] as const)('%s fails', (name, extension, reason) => {
    expect(() => parse(practiceDocument(name), extension)).toThrow(reason);
  });
});
