import { describe, expect, test } from 'vitest';
import { parseInline, type Piece } from './inline.ts';
import { knowPlatformOrigin } from './media-address.ts';
import { parseBlocks, type Block } from './parse.ts';
import { countWords, lineDirection, textDirection } from '../text-direction.ts';

/** A piece as a short text: its style and kind, then its words. */
function told(piece: Piece) {
  const styles = (['bold', 'italic', 'struck'] as const).filter((style) => piece[style]);
  const marks = [...styles, piece.link, piece.kind !== 'text' && piece.kind].filter(Boolean).join(' ');
  const words =
    'text' in piece ? piece.text : `${'path' in piece ? piece.path : piece.address} ${piece.name}`.trim();
  return marks ? `{${marks}: ${words}}` : words;
}

const inline = (text: string) =>
  parseInline(text)
    .map((line) => line.map(told).join(''))
    .join('\n');

const kinds = (blocks: Block[]) =>
  blocks.map((block) =>
    block.kind === 'lines' ? block.lines.map(({ kind }) => kind).join('+') : block.kind,
  );

describe('marks inside a line', () => {
  knowPlatformOrigin('https://platform.example');

  test.each([
    ['**a** (*b*), ~~c~~', '{bold: a} ({italic: b}), {struck: c}'],
    ['***both***', '{bold italic: both}'],
    ['**over\ntwo** lines', '{bold: over}\n{bold: two} lines'],
    ['`**a** [b](https://c)` **`d`**', '{code: **a** [b](https://c)} {bold code: d}'],
    ['[**a** b](https://x/~~y~~)', '{bold https://x/~~y~~: a}{https://x/~~y~~:  b}'],
    ['[![logo](https://x/l.png)](https://x)', '{https://x picture: https://x/l.png logo}'],
    [
      '![[a](https://h.example/none) b](https://c/onerror=location=name)',
      '{picture: https://h.example/none [a} b]({https://c/onerror=location=name: https://c/onerror=location=name})',
    ],
    [
      'See https://a.example/b_(c), (https://d.example/?e=1) or **https://f.example**.',
      'See {https://a.example/b_(c): https://a.example/b_(c)}, ({https://d.example/?e=1: https://d.example/?e=1}) or {bold https://f.example: https://f.example}.',
    ],
    ['[Foo](https://a.example/Foo_(bar)) (b)', '{https://a.example/Foo_(bar): Foo} (b)'],
    ['![chart](/api/charts/7)', '{media: /api/charts/7 chart}'],
    ['See /api/uploads/a.PNG?v=2.', 'See {media: /api/uploads/a.PNG}.'],
    ['[clip](https://www.platform.example/api/agent-media/b.mp4)', '{media: /api/agent-media/b.mp4 clip}'],
    ['</api/uploads/c.mp3> `/api/uploads/d.gif`', '{media: /api/uploads/c.mp3} {media: /api/uploads/d.gif}'],
  ])('%j', (text, shown) => expect(inline(text)).toBe(shown));

  test.each([
    '<img src=x onerror=alert(1)> &amp;',
    '[a](javascript:alert(1)) [b](mailto:b@c.example) ![c](data:image/png;base64,AA)',
    '![plain](http://x.example/a.png)',
    '2 * 3 * 4, a*b*c, **open',
    '/api/uploads/a.pdf /api/uploads/a.png#top /api/uploads/%2e%2e/me.png',
    'a.example x/https://b.example http:// mail@https://c.example',
  ])('%j stays as written', (text) => expect(inline(text)).toBe(text));
});

describe('blocks', () => {
  test.each([
    ['', ['blank']],
    ['# a\n # b\n#c\n> d', ['heading', 'plain', 'plain', 'quote']],
    ['**a** b\n* c\n  - d\n12. e\n***\n- - -', ['plain', 'item', 'item', 'item', 'rule', 'item']],
    ['**a\nb**\n**c\n\nd**', ['plain+plain', 'plain', 'blank', 'plain']],
    ['a\r\n\r\n```\r\nb\r\n```\r\nc', ['plain', 'blank', 'code', 'plain']],
    ['a ```\nb``` c', ['plain', 'code', 'plain']],
    ['```js\nnever closed', ['plain', 'plain']],
    ['| a |\n|--|\n| b |\nc\n| last |', ['table', 'plain', 'plain']],
  ])('%j', (text, expected) => expect(kinds(parseBlocks(text))).toEqual(expected));

  test('code is kept as written, without the indent of its list', () => {
    expect(parseBlocks('  ```c++\n  # **a**\n    b\n  ```')).toMatchObject([
      { language: 'c++', code: '# **a**\n  b' },
    ]);
  });

  test('rows keep their own cells, and a bar inside code divides none', () => {
    expect(parseBlocks('| a | b |\n|:--|--:|\n| `x|y` |\n| 1 || 3 |')).toMatchObject([
      { head: ['a', 'b'], rows: [['`x|y`'], ['1', '', '3']] },
    ]);
  });

  test('while a reply grows, code is code from its first line and never shows its closing marks', () => {
    for (const end of ['', '\n', '\n`', '\n``', '\n```']) {
      expect(parseBlocks(`Run:\n\`\`\`sh\nls${end}`, true)).toMatchObject([{}, { code: 'ls' }]);
    }
  });
});

test.each([
  ['אחת שתיים שלוש 4 four five six seven eight nine ten', 'rtl'],
  ['אחת שתיים three four five six seven eight nine ten', 'ltr'],
  ['כתובת: https://a.example/one/two/three dana@a.example <b class="x">', 'rtl'],
  ['https://a.example 12:30', ''],
])('%j reads %j', (text, direction) => expect(textDirection(text)).toBe(direction));

test('a line needs four words for a direction of its own', () => {
  expect(lineDirection(countWords('אחת שתיים שלוש'))).toBe('');
  expect(lineDirection(countWords('אחת שתיים שלוש ארבע'))).toBe('rtl');
});

// Searching the rest of the text from every mark would take many seconds for these texts. The test measures processor
// time, which doesn't depend on how busy the machine is.
test.each([
  '![a',
  '[',
  '[a](https://b',
  '[a](https://b(c)',
  'https://a)',
  '**a\n',
  ' *a',
  '<',
  'a.',
  ' ',
  '|',
  ':/api/uploads/',
  '`a` ',
])('200,000 characters of %j are read in one go', (odd) => {
  const text = `@${odd.repeat(200_000 / odd.length)}`;
  const before = process.cpuUsage();
  parseBlocks(text);
  parseInline(text);
  countWords(text);
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(2000);
});
