import { expect, test } from 'vitest';
import { plainLine } from './plain-line.ts';

test.each([
  [
    '# Week 12\n\nSales are **up**, see [the report](https://x.example/r).',
    'Week 12 Sales are up, see the report.',
  ],
  ['Run:\n```sh\nmake\n```\nthen `ls` ![a chart](c.png)', 'Run: then ls a chart'],
  ['> said\n- one\n  * *two*\n+ __three__ _four_', 'said one two three four'],
  ['2 * 3 * 4, a*b*c, order_no_7, -5, #7 > #6', '2 * 3 * 4, a*b*c, order_no_7, -5, #7 > #6'],
  [`\`\`\`${'x'.repeat(9000)}\`\`\` Done.`, 'Done.'],
  [
    'So:\n\n| Day | Orders |\n|---|:--|\n| Friday | **22** |\n\nThat is all; a | b.',
    'So: Day · Orders; Friday · 22 That is all; a | b.',
  ],
  ['page](https://x.example/a) and [the order page](https://x.exa', 'page and the order page'],
  ['Orders |\n|---|---|\n| Friday | 2', 'Orders; Friday · 2'],
  [undefined, ''],
])('an agent’s text reads as one plain line: %#', (text, plain) => {
  expect(plainLine(text)).toBe(plain);
});
