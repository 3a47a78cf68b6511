import { expect, test } from 'vitest';
import { readableAddress } from './web-address.ts';

test('an address is shown in the letters that it was written in, and hides nothing', () => {
  const start = 'https://shop.example/';
  expect(readableAddress(start + encodeURI('הצעת מחיר.docx'))).toBe(`${start}הצעת מחיר.docx`);
  expect(readableAddress(start + 'caf%C3%A9?next=%2Fa%26b')).toBe(`${start}café?next=%2Fa%26b`);
  // a character that reverses the direction of writing, a non-breaking space, and invalid encoding
  for (const unclear of ['%E2%80%AEfdp.exe', 'a%C2%A0b', '%D7']) {
    expect(readableAddress(start + unclear)).toBe(start + unclear);
  }
});
