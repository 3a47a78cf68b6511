import { expect, test } from 'vitest';
import { plainNotificationText } from './notices.ts';

test.each([
  [
    '# Week 12\n\nSales are **up**, see [the report](https://x.example/r).',
    'Week 12 Sales are up, see the report.',
  ],
  ['Run:\n```sh\nmake\n```\nthen `ls` ![a chart](c.png)', 'Run: then ls a chart'],
  ['> said\n- one\n  * *two*\n+ __three__', 'said one two three'],
  ['2 * 3 * 4, a*b*c, order_no_7, -5', '2 * 3 * 4, a*b*c, order_no_7, -5'],
  [`\`\`\`${'x'.repeat(9000)}\`\`\` Done.`, 'Done.'],
  [undefined, ''],
])('a notice reads as one plain line: %#', (text, plain) => {
  expect(plainNotificationText(text)).toBe(plain);
});
