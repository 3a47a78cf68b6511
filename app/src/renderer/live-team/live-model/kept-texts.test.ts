import { expect, test, vi } from 'vitest';
import { keptTexts } from './kept-texts.ts';

test('the next page finds what was written and not sent', () => {
  const disk = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => disk.get(key) ?? null,
    setItem: (key: string, value: string) => disk.set(key, value),
    removeItem: (key: string) => disk.delete(key),
  });
  const texts = keptTexts();
  texts.set('omar', 'Order the flour').set('noa', 'Call the mill');
  texts.delete('noa');
  expect([...keptTexts()]).toEqual([['omar', 'Order the flour']]);

  // a message that the platform hasn't accepted yet is restored after a restart
  texts.delete('omar');
  const arrived = texts.lend('omar', 'Order the flour');
  expect([...texts]).toEqual([]);
  texts.set('omar', 'Call the mill');
  expect([...keptTexts()]).toEqual([['omar', 'Order the flour\n\nCall the mill']]);
  arrived();
  expect([...keptTexts()]).toEqual([['omar', 'Call the mill']]);
  texts.delete('omar');
  expect(disk.size).toBe(0);
});
