import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { isDeleted } from './deleted-folder.ts';

test('a folder on a disk that knows no birth times can count as deleted too', async () => {
  const parent = makeFolder({ 'other/letter': '' });
  const gone = { folder: join(parent, 'gone'), folder_born: 0, folder_inode: statSync(parent).ino };
  expect(await isDeleted(gone)).toBe(true);
});
