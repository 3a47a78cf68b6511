import { expect, test } from 'vitest';
import { lifeOf } from '../host/life.ts';
import { readingOf } from './reading.ts';

test('who waits for a read that a later one has overtaken finds the later answer', async () => {
  const answers: ((answer: string) => void)[] = [];
  const ask = () => new Promise<string>((answer) => answers.push(answer));
  const ctx = lifeOf(new AbortController().signal);
  const { state, read } = readingOf({ ctx, readings: new Set() }, ask, () => {});
  const found = read().then(() => state.answer);
  void read();
  answers[0]!('before the save');
  setTimeout(() => answers[1]!('after it'));
  expect(await found).toBe('after it');
});
