import { expect, test } from 'vitest';
import { spokenPart } from './spoken-part.ts';

test.each([
  ['- One\n2. Two\n\nAll **done**.', 'All done.'],
  ['One. Two! Here they are:\n- A\n- B', 'One. Two! Here they are.'],
  ['See [the menu](https://a.example/b) at https://a.example/b today.', 'See the menu at today.'],
  [`${'a'.repeat(230)}. Next.`, `${'a'.repeat(230)}.`],
  ['a'.repeat(500), 'a'.repeat(400)],
  ['https://a.example', ''],
  ['...', ''],
])('of %j is said %j', (text, part) => expect(spokenPart(text)).toBe(part));
