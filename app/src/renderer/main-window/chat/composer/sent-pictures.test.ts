import { expect, test, vi } from 'vitest';

test('a message is sent again with its pictures also after a restart, and no other message with them', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  const nextStart = () => {
    vi.resetModules();
    return import('./sent-pictures.ts');
  };
  const { notePictures } = await nextStart();
  notePictures('Two photos ', ['img-1', 'img-2']);
  notePictures('None');
  const { picturesSentWith } = await nextStart();
  expect(['Two photos', 'None', 'Two  photos'].map(picturesSentWith)).toEqual([['img-1', 'img-2'], [], []]);
  vi.unstubAllGlobals();
});
