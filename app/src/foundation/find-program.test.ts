import { chmodSync } from 'node:fs';
import { delimiter, join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { findProgram } from './find-program.ts';

test('only a runnable file in a folder that is named in full is found', () => {
  const root = makeFolder({ 'planted/git': '', 'folder/git/': '', 'text/git': '', 'bin/git': '' });
  for (const name of ['planted', 'bin']) chmodSync(join(root, name, 'git'), 0o755);
  const passedOver = ['', relative('.', join(root, 'planted')), join(root, 'folder'), join(root, 'text')];

  expect(findProgram('git', passedOver.join(delimiter))).toBeUndefined();
  expect(findProgram('git', [...passedOver, join(root, 'bin')].join(delimiter))).toBe(join(root, 'bin/git'));
});
