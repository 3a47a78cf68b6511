import { chmodSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder } from '../../../tests/support/folders.ts';
import { makePlace, origin } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { watchNames } from './still-named.ts';

test.skipIf(process.platform === 'win32')(
  'backups, links and starters that still name the old place of a moved folder are found, mended ones aren’t',
  async () => {
    const { computer, folder } = await makePlace({
      'Customers/a': 'a',
      'Suppliers/b': 'b',
      'Notes/c': 'c',
      'Plans/d': 'd',
    });
    const home = computer.at('');
    const list = [
      `0 3 * * * ~/bin/save.sh`,
      `@daily cp -r "${folder}/Customers" ~/Backup/`,
      `0 5 * * * ls ~/Backup`,
    ];
    fillFolder(home, {
      '.list': list.join('\n'),
      'bin/save.sh': 'cd ~/"my work" && tar czf ~/Backup/all.tgz Notes Suppliers',
      'Backup/old': '',
      '.config/user-dirs.dirs': 'XDG_DESKTOP_DIR="$HOME/Schreibtisch"',
      'Schreibtisch/plans.desktop': `[Desktop Entry]\nURL=file://${folder.replaceAll(' ', '%20')}/Plans\n`,
    });
    symlinkSync('../my work/Customers', join(home, 'Schreibtisch/Customers'));
    symlinkSync(join(folder, 'Customers'), join(home, 'Mended'));
    chmodSync(computer.file('.programs/crontab', `#!/bin/sh\ncat ${home}/.list`), 0o755);
    vi.stubEnv('PATH', `${computer.at('.programs')}:${process.env['PATH']}`);
    onTestFinished(() => void vi.unstubAllEnvs());

    const request = { kind: 'run_command', agent_id: 'maya', command: 'sh tidy.sh', cwd: folder };
    const [end, find] = [
      await beforeStep(folder, origin, request),
      await watchNames(folder, origin, request),
    ];
    mkdirSync(join(folder, 'All'));
    for (const name of ['Customers', 'Suppliers', 'Plans'])
      renameSync(join(folder, name), join(folder, 'All', name));
    rmSync(join(home, 'Mended'));
    symlinkSync(join(folder, 'All/Customers'), join(home, 'Mended'));
    rmSync(join(home, 'Backup'), { recursive: true }); // by somebody else: the command doesn't work there
    expect(await find?.()).toEqual([
      `crontab: ${list[1]}`,
      join(home, 'bin/save.sh'),
      join(home, 'Schreibtisch/plans.desktop'),
      join(home, 'Schreibtisch/Customers'),
    ]);
    await end?.();
  },
);
