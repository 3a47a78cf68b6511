import { expect, test, vi } from 'vitest';
import { unsentTexts } from './unsent-texts.ts';

test('the next page finds what was written and not sent', () => {
  const disk = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => disk.get(key) ?? null,
    setItem: (key: string, value: string) => disk.set(key, value),
    removeItem: (key: string) => disk.delete(key),
  });
  const texts = unsentTexts();
  texts.set('omar', 'Order the flour').set('noa', 'Call the mill');
  texts.delete('noa');
  expect([...unsentTexts()]).toEqual([['omar', 'Order the flour']]);

  // a message that the platform hasn't accepted yet is restored after a restart
  texts.delete('omar');
  const arrived = texts.keepWhileSending('omar', 'Order the flour');
  expect([...texts]).toEqual([]);
  texts.set('omar', 'Call the mill');
  expect([...unsentTexts()]).toEqual([['omar', 'Order the flour\n\nCall the mill']]);
  arrived();
  expect([...unsentTexts()]).toEqual([['omar', 'Call the mill']]);
  texts.delete('omar');
  expect(disk.size).toBe(0);
});
