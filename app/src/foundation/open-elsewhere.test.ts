import { openSync, closeSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { openForWriting } from './open-elsewhere.ts';

test.runIf(process.platform === 'linux')(
  'a file that somebody may be writing is known, whoever it is',
  async () => {
    const folder = makeFolder({ written: 'a', read: 'b', free: 'c' });
    const files = ['written', 'read', 'free', 'missing'].map((name) => join(folder, name));
    const open = [openSync(files[0]!, 'r+'), openSync(files[1]!, 'r')];
    onTestFinished(() => open.forEach(closeSync));
    expect(await openForWriting(files)).toEqual(new Set([files[0]]));
  },
);
