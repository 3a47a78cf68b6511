import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { makePlace, origin } from '../../../tests/support/work-place.ts';
import { watchUnsaved } from './unsaved-changes.ts';

test.runIf(process.platform === 'linux')('git’s objects only count as changed if one is gone', async () => {
  const { computer } = await makePlace();
  const shop = fillGitFolder(computer.folder('shop.git'), { committed: { a: 'a' } });
  const [blob = ''] = git(shop, 'rev-parse', 'HEAD:a');
  execFileSync('mv', [`${shop}/.git/objects`, `${shop}/objects`]); // other hidden folders aren't listed
  const object = `${shop}/objects/${blob.slice(0, 2)}/${blob.slice(2)}`;
  const changedBy = async (work: () => unknown) => {
    const find = await watchUnsaved(origin, 'git stash');
    work();
    return find?.();
  };
  expect(await changedBy(() => execFileSync('touch', [object]))).toEqual([]);
  expect(await changedBy(() => rmSync(object, { force: true }))).toEqual([object]);
});
