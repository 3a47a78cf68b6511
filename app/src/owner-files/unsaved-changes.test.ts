import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { countsWrittenBytes } from '../foundation/mounts.ts';
import { countProgram } from '../foundation/written-by-ended.ts';
import { changes } from './conversation-changes.ts';
import { undo } from './undo-change.ts';
import { watchUnsaved } from './unsaved-changes.ts';
import { MOMENT_MS } from './watched-folder.ts';

/** Watches for unsaved changes by a command that is started without a folder of its own. */
const watch = (command: string) =>
  watchUnsaved('', origin, { kind: 'run_command', agent_id: 'maya', command });

test.runIf(process.platform === 'linux')('git’s objects only count as changed if one is gone', async () => {
  const { computer } = await makePlace();
  const shop = fillGitFolder(computer.folder('shop.git'), { committed: { a: 'a' } });
  const [blob = ''] = git(shop, 'rev-parse', 'HEAD:a');
  execFileSync('mv', [`${shop}/.git/objects`, `${shop}/objects`]); // other hidden folders aren't listed
  const object = `${shop}/objects/${blob.slice(0, 2)}/${blob.slice(2)}`;
  const changedBy = async (work: () => unknown) => {
    const find = await watch('git stash');
    work();
    return find?.();
  };
  expect(await changedBy(() => execFileSync('touch', [object]))).toEqual([]);
  expect(await changedBy(() => rmSync(object, { force: true }))).toEqual([object]);
});

test.runIf(process.platform === 'linux')(
  'a command that only reads is noticed if it overwrites a file',
  async () => {
    const { computer } = await makePlace();
    const notes = computer.file('lists/notes', 'phone numbers');
    for (const [command, found] of [
      ['sort list > ../lists/notes', [notes]],
      ['sort list 2>&1 > /dev/null', undefined],
    ] as const) {
      const find = await watch(command);
      computer.file('lists/notes', command);
      expect(await find?.()).toEqual(found);
    }
  },
);

test.runIf(process.platform === 'linux')(
  'what a command changes directly in the home folder can be undone, also in settings that it doesn’t name',
  async () => {
    const { computer } = await makePlace();
    const names = ['notes.txt', '.gitconfig', '.ssh/config', '.config/editorrc'];
    const files = names.map((name) => computer.file(name, 'mine'));
    const find = await watch('git config --global user.name Maya; sed -i s/mine/old/ ~/.config/editorrc');
    for (const file of files) writeFileSync(file, 'by the agent');
    rmSync(files[0]!);
    expect(await find?.()).toEqual([]);
    expect((await changes(talk)).files.map(({ path }) => path)).toEqual(files.toSorted());
    for (const file of files) expect(await undo(talk, file)).toMatchObject({ ok: true });
    expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual(names.map(() => 'mine'));
  },
);

test('packages that all programs share are named if a command removes or replaces them', async () => {
  const { computer } = await makePlace();
  const python = '.local/lib/python3.11/site-packages';
  const node = '.npm-global/lib/node_modules';
  computer.file('.npmrc', 'prefix=~/.npm-global\n');
  for (const name of ['filmkit-1.0.dist-info', 'my_report-2.1.0.dist-info'])
    computer.file(`${python}/${name}/RECORD`, '');
  for (const name of ['deploy', '@shop/till'])
    computer.file(`${node}/${name}/package.json`, '{"version":"1.2.0"}');
  const find = await watch('pip install --user filmkit; npm i -g @shop/till');
  renameSync(computer.at(`${python}/filmkit-1.0.dist-info`), computer.at(`${python}/filmkit-2.0.dist-info`));
  computer.file(`${node}/@shop/till/package.json`, '{"version":"2.0.0"}');
  expect(await find?.()).toEqual(['pip: filmkit 1.0', 'npm: @shop/till 1.2.0']);
});

test('scheduled commands that an agent’s list replaces are named', async () => {
  const { computer } = await makePlace();
  const list = computer.file('.list', '# nightly\n5 3 * * * backup.sh\n\n0 7 * * 1 report.sh\n');
  chmodSync(computer.file('.programs/crontab', `#!/bin/sh\n[ -e ${list} ] && cat ${list}`), 0o755);
  vi.stubEnv('PATH', `${computer.at('.programs')}:${process.env['PATH']}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const add = await watch('crontab -');
  computer.file('.list', '# nightly\n0 7 * * 1 report.sh\n0 2 * * * new.sh\n');
  expect(await add?.()).toEqual(['crontab: 5 3 * * * backup.sh']);
  const remove = await watch('crontab -r');
  rmSync(list);
  expect(await remove?.()).toHaveLength(3);
});

test.runIf(process.platform === 'linux')(
  'changes outside the home folder are noticed where the command works, and where it or a script of it writes',
  async () => {
    const { computer } = await makePlace();
    vi.stubEnv('HOME', computer.folder('home'));
    const photos = ['a', 'b', 'c', 'd'].map((disk) => computer.file(`${disk}/photo`, 'old'));
    const script = computer.file('home/tidy.sh', `sed -i s/old/new/ ${photos[2]}`);
    const command = `sed -i s/old/new/ ${photos[1]}; sh ${script}`;
    const cwd = computer.at('a');
    const find = await watchUnsaved(cwd, origin, { kind: 'run_command', agent_id: 'maya', command, cwd });
    for (const photo of photos) writeFileSync(photo, 'changed');
    expect(await find?.()).toEqual(photos.slice(0, 3));
  },
);

test.runIf(process.platform === 'linux' && countsWrittenBytes(tmpdir()))(
  'what the owner saves, moves and throws away elsewhere isn’t the work of a command that writes nothing',
  async () => {
    const { computer } = await makePlace();
    const [memo, moved, binned, lost] = ['memo', 'moved', 'binned', 'lost'].map((name) =>
      computer.file(`papers/${name}`, name),
    );
    utimesSync(memo!, 1000, 1000);
    computer.folder('.local/share/Trash/files');
    const find = await watch('sleep 10');
    const { ended } = countProgram();
    execFileSync('true');
    ended();
    appendFileSync(memo!, ' of the owner');
    renameSync(moved!, computer.at('letter'));
    renameSync(binned!, computer.at('.local/share/Trash/files/binned'));
    rmSync(lost!);
    expect(await find?.()).toEqual([lost]);
  },
);

test.runIf(process.platform === 'linux' && countsWrittenBytes(tmpdir()))(
  'what the owner’s editor saves elsewhere during a command isn’t taken for the agent’s change',
  async () => {
    const { computer } = await makePlace();
    const letters = computer.folder('letters');
    for (const name of ['letter', 'list', 'note']) computer.file(`letters/${name}`, 'old');
    const save = 'echo By the owner > new; mv new letter; echo By the owner > note';
    const editor = `until [ -e ../save ]; do sleep .05; done; ${save}; : > ../saved; exec sleep 60`;
    startAside(editor, letters);
    await sleep(1500); // programs that have just been started aren't looked for
    const find = await watch('npm run build');
    await sleep(MOMENT_MS + 500);
    computer.file('letters/list', 'by the agent');
    await sleep(500);
    computer.file('save');
    await expect.poll(() => existsSync(computer.at('saved'))).toBe(true);
    expect(await find?.()).toEqual([computer.at('letters/list')]);
  },
);
