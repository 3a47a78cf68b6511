import { expect, test } from 'vitest';
import { blocksOf, inlineOf, type Inline } from './grammar.ts';

const told = (piece: Inline): string =>
  piece.kind === 'text'
    ? piece.text
    : piece.kind === 'strong'
      ? `{${piece.inside.map(told).join('')}}`
      : `<${piece.text}${'address' in piece && piece.address !== piece.text ? ` ${piece.address}` : ''}>`;

test.each([
  ['**a `b` c** __d__ *e*', '{a <b> c} {d} *e*'],
  ['![plan](/api/uploads/a.png), [x](//evil.example)', '<plan /api/uploads/a.png>, [x](//evil.example)'],
  ['[x](javascript:alert(1)) <b>', '[x](javascript:alert(1)) <b>'],
  ['See https://mill.example/a?b=1.', 'See <https://mill.example/a?b=1>.'],
  ['/api/uploads/a.png and x/api/uploads/a.png', '</api/uploads/a.png> and x/api/uploads/a.png'],
])('%s', (line, pieces) => expect(inlineOf(line).map(told).join('')).toBe(pieces));

test('blocks end where the next kind begins, and an open fence takes all that is left', () => {
  const text = `# One #
#no heading
goes on
- a
  more
- b

- c
3. d
7. e
> f
* * *
a | b | c
--|--|--
1 | 2
\`\`\`js
**code**
`;
  expect(blocksOf(text)).toEqual([
    { kind: 'heading', level: 3, text: 'One' },
    { kind: 'paragraph', lines: ['#no heading', 'goes on'] },
    { kind: 'list', items: [['a', 'more'], ['b']] },
    { kind: 'list', items: [['c']] },
    { kind: 'list', start: 3, items: [['d'], ['e']] },
    { kind: 'quote', text: 'f' },
    { kind: 'rule' },
    { kind: 'table', head: ['a', 'b', 'c'], rows: [['1', '2']] },
    { kind: 'code', code: '**code**\n' },
  ]);
});
