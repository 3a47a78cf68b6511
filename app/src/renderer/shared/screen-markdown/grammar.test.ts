import { expect, test } from 'vitest';
import { blocksOf, formsOf, type Block } from './grammar.ts';

const p = (...lines: string[]): Block => ({ kind: 'paragraph', lines });
const list = (start: number | undefined, ...items: string[]): Block => ({ kind: 'list', start, items });

test.each<[string, Block[]]>([
  ['', []],
  ['a\r\nb\n#### Four', [p('a', 'b'), { kind: 'heading', level: 4, text: 'Four' }]],
  ['##### Five\n#tag\n> said\n---', [p('##### Five', '#tag', '> said', '---')]],
  ['3. a\n\n1) b\n\n\n1. c', [list(3, 'a', 'b'), list(1, 'c')]],
  [
    '• a\n   * b *\n0. c\nplain\n- d',
    [list(undefined, 'a', 'b *'), list(0, 'c'), p('plain'), list(undefined, 'd')],
  ],
  ['| a |\n| b |', [p('| a |'), p('| b |')]],
  [
    'Sales\n | Day | Sum | \n|:--|--:|\n| Mon |\n| Tue | 2 | 3 |\nend',
    [p('Sales'), { kind: 'table', head: ['Day', 'Sum'], rows: [['Mon'], ['Tue', '2', '3']] }, p('end')],
  ],
  [
    '```js\n**a**\n# b\n```\n```\nopen',
    [
      { kind: 'code', code: '**a**\n# b' },
      { kind: 'code', code: 'open' },
    ],
  ],
])('the blocks of %j', (text, blocks) => expect(blocksOf(text)).toEqual(blocks));

test.each([
  ['**a** *b* `*c*` **open', '{strong a} {em b} {code *c*} **open'],
  ['2 * 3 * 4, _a_ ~~b~~ <b>c</b>', '2 * 3 * 4, _a_ ~~b~~ <b>c</b>'],
  ['[S1][D-HIT3] [s1] [D] **[D2]**', '{ref S1}{ref D-HIT3} [s1] [D] {strong [D2]}'],
  ['![S1](https://a.example/x_(1))', '!{link S1 https://a.example/x_(1)}'],
  [
    '[a](javascript:x) [b](HTTPS://b) https://c',
    '[a](javascript:x) [b](HTTPS://b) {link https://c https://c}',
  ],
])('the forms of %j', (line, told) => {
  const forms = formsOf(line).map((form) =>
    form.kind === 'text' ? form.text : `{${Object.values(form).join(' ')}}`,
  );
  expect(forms.join('')).toBe(told);
});
