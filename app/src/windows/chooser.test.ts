import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { chooserChannel } from '../shared/chooser.ts';
import type { RequestChannel } from '../shared/channels.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { makeShellInMemory, type ShellInMemory } from '../shell/in-memory.ts';
import { useShell, type Sender } from '../shell/index.ts';
import { list, makeFolder, target } from './chooser-folders.ts';
import { chooseInOwnWindow, registerChooser } from './chooser.ts';

let shell: ShellInMemory;
beforeEach(() => useShell((shell = makeShellInMemory())));

test('only the open chooser may look at folders or choose for the owner', async () => {
  registerChooser();
  const ask = (from: Partial<Sender>, ...values: unknown[]) =>
    shell.askFrom(from, chooserChannel as RequestChannel, ...(values as never));
  const chosen = chooseInOwnWindow({ kind: 'folder' });
  expect(await chooseInOwnWindow({ kind: 'files' })).toEqual([]);
  expect(shell.windows).toHaveLength(1);
  const { page } = shell.windows[0]!;

  await expect(ask({ address: ownPageAddress('chooser') }, 'finish', ['/'])).rejects.toThrow(
    'untrusted_sender',
  );
  await expect(ask({ page }, 'constructor')).rejects.toThrow('has no');
  await ask({ page }, 'finish', ['/chosen']);
  expect(await chosen).toEqual(['/chosen']);
  await expect(ask({ page }, 'list', '/')).rejects.toThrow('untrusted_sender');

  const closed = chooseInOwnWindow({ kind: 'files' });
  shell.windows[1]!.close();
  expect(await closed).toEqual([]);
});

test('folders come first, linked ones too, and a name never leaves its folder', async () => {
  const home = shell.app.folder('home');
  for (const name of ['a 10.txt', 'a 9.txt']) writeFileSync(join(home, name), '');
  mkdirSync(join(home, 'work'));
  symlinkSync(join(home, 'work'), join(home, 'link'));
  const names = ['link', 'work', 'a 9.txt', 'a 10.txt'];
  expect(await list(home)).toMatchObject({ entries: names.map((name) => ({ name })) });
  const file = join(home, 'a 9.txt');
  expect([await list('.'), await list(join(file, 'inside')), await list(file)]).toMatchObject([
    { refusal: 'missing' },
    { refusal: 'missing' },
    { folder: home, file },
  ]);
  expect(await makeFolder(home, 'work')).toEqual({ refusal: 'taken' });
  for (const name of ['', '..', '../out']) {
    expect([await makeFolder(home, name), await target(home, name)]).toEqual([
      { refusal: 'bad_name' },
      { refusal: 'bad_name' },
    ]);
  }
});
