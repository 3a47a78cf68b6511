import { expect, test } from 'vitest';
import type { MakingContext } from '../kits/making/index.ts';
import { openLibrary } from './library.ts';
import { readAvatar } from './records.ts';

const row = (revision: number) => ({ id: 'a1', revision, config: {} });

/** Each request for the list waits until the test answers it with an avatar's revision. */
function stage() {
  const asked: ((revision: number) => void)[] = [];
  const get = () => new Promise((answer) => asked.push((revision) => answer({ avatars: [row(revision)] })));
  const library = openLibrary({ get, kept() {}, keep() {} } as unknown as MakingContext, () => {});
  return { library, asked, revision: () => library.rowOf('a1')?.revision };
}

test('who waits for the list gets it even if it is requested again meanwhile; late answers bring nothing back', async () => {
  const { library, asked, revision } = stage();
  const reads = [library.reload(), library.reload(), library.reload()];
  asked[1]!(2);
  await reads[1];
  expect(revision()).toBe(2);
  asked[0]!(1);
  await reads[0];
  expect(revision()).toBe(2);

  library.putFirst(readAvatar(row(4)));
  asked[2]!(3);
  await expect.poll(() => asked.length).toBe(4);
  expect(revision()).toBe(4);
  asked[3]!(5);
  await reads[2];
  expect(revision()).toBe(5);
});
