import { linkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { survey, underKnownNames } from './folder-survey.ts';

test.runIf(process.platform === 'linux')(
  'a file that is only spelled otherwise is the same where the disk says so',
  async () => {
    const folder = makeFolder({ notes: 'a', plan: 'b' });
    const { files } = await survey(folder);
    // now the file is found under both names, as on a disk that ignores letter case
    linkSync(join(folder, 'notes'), join(folder, 'Notes'));
    const names = underKnownNames(files, ['Notes', 'Plan'], folder).map(({ rel }) => rel);
    expect(names).toEqual(['Notes', 'plan']);
  },
);
