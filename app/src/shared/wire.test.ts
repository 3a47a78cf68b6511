import { expect, test } from 'vitest';
import { pack, unpack } from './wire.ts';

const across = (value: unknown) => {
  const { text, long } = pack(value);
  const arrived = long.map((each) => (typeof each === 'string' ? new TextEncoder().encode(each) : each));
  return unpack(text, arrived);
};

test('an absent argument stays absent, null stays null', () => {
  const [first, second, third] = across(['a', undefined, null]) as unknown[];
  expect([first, second, third]).toEqual(['a', undefined, null]);
  expect(across(undefined)).toBeNull();
  expect(across({ text: 'שלום "\0"', list: [1, true] })).toEqual({ text: 'שלום "\0"', list: [1, true] });
});

test('bytes arrive as bytes, whatever held them and however long they are', () => {
  const small = Uint8Array.of(0, 127, 255);
  const large = new Uint8Array(300_000).fill(7);
  const back = across([{ file: small }, Buffer.from(small), small.buffer, large]) as unknown[];
  expect(back).toEqual([{ file: small }, small, small, large]);
  expect(pack(large).text.length).toBeLessThan(100);
});

test('a long text goes beside the message and arrives whole', () => {
  const text = `\uFEFF${'שלום 🙂 '.repeat(50_000)}`;
  expect(across({ text })).toEqual({ text });
  expect(pack({ text }).text.length).toBeLessThan(100);
});

test('so does a value that is long only as a whole', () => {
  const value = { pictures: Array(100).fill('א'.repeat(30_000)), bytes: new Uint8Array(300_000) };
  expect(across(value)).toEqual(value);
  expect(pack(value).text.length).toBeLessThan(100);
});

test('the larger texts of a long message travel beside it, so that little JSON is left to read', () => {
  const mails = Array.from({ length: 30 }, (_, id) => ({ id, body: `${id}`.padEnd(100_000, 'ש') }));
  const { text, long } = pack(mails);
  expect(long).toHaveLength(30);
  expect(unpack(text, long)).toEqual(mails);
});

test('a message that stays long without them keeps its texts and bytes apart', () => {
  const [bytes, body] = [new Uint8Array(300_000).fill(7), '\ufeff'.padEnd(70_000, 'ש')];
  const { text, long } = pack({ body, bytes, lines: Array(3000).fill('x'.repeat(1000)) });
  const asSent = long.map((one) => (typeof one === 'string' ? new TextEncoder().encode(one) : one));
  const arrived = unpack(text, asSent) as { body: string; bytes: Uint8Array; lines: string[] };
  expect(long).toHaveLength(3);
  expect([arrived.body, arrived.lines.length]).toEqual([body, 3000]);
  expect(arrived.bytes).toBe(bytes);
});
