import { chmodSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { makeComputer } from '../permissions/test-computer.ts';
import { saveConfig } from '../settings/settings-record.ts';
import { isStarted } from './started-files.ts';

const books = ['books/main.py', 'books/lib/shelf.py'];
const tool = ['my tool/lib/shelf.js'];

test.each<[what: string, line: string, parts: string[], env?: string]>([
  ['a script, with its parts beside it', 'python3|HOME/books/main.py|HOME/site', books],
  ['what an option names', 'node|--import=HOME/my tool/start.js|HOME/books/x.js', tool],
  ['a folder’s program', 'uv|--directory=HOME/books|run|shelf', books],
  ['what a shell is told', 'bash|-lc|cd ~/books; python3 main.py "$HOME/site"', books],
  ['a package that works on a folder of the owner’s', 'npx|-y|@a/files|HOME/site', []],
  [
    'a module that works on such a folder',
    'python3|-m|mcp_server_git|--repository|HOME/site',
    ['argparse.py'],
  ],
  ['a folder’s program that works on such a folder', 'uv|--directory|HOME/books|run|shelf|HOME/site', books],
  ['a script that may read such a folder', 'deno|run|--allow-read=HOME/site|HOME/books/main.py', books],
  ['a folder by an interpreter', 'npx|tsx|HOME/books', books],
  ['a program by its name', 'my-books|HOME/site', tool],
  ['code that a variable leads to', 'node|x', books, 'HOME/books'],
  ['a module, searched in the home folder first', 'python3|-u|-m|json.tool', ['argparse.py']],
  ['a module of the home folder', 'python3|-m|books.main', [...books, 'argparse.py']],
])(
  'a server starts %s, and an agent has to ask only before changing that',
  async (_, line, parts, PYTHONPATH = '') => {
    const { at, file, link } = makeComputer();
    for (const name of ['site/package.json', 'books/main.py', 'my tool/package.json']) file(name);
    chmodSync(link('bin/my-books', file('my tool/start.js')), 0o755);
    vi.stubEnv('PATH', `${at('bin')}:/usr/bin:/bin`);
    const [command = '', ...args] = line.replace(/(?<!\$)HOME/g, at('')).split('|');
    const env = { PYTHONPATH: PYTHONPATH.replace('HOME', at('')) };
    saveConfig({ local_mcp_custom: [{ name: 'a', command, args, env }] });

    const started = [];
    for (const name of ['site/build.js', ...books, ...tool, 'argparse.py', 'my-sales.py', 'site/main.py'])
      if (await isStarted(at(name))) started.push(name);
    expect(started).toEqual(parts);
  },
);

test('files that a shell or git includes at its start are found wherever they are', async () => {
  const { at, file } = makeComputer();
  file(
    '.bashrc',
    `if [ -f ~/dots/aliases ]; then\n  . ~/dots/aliases; fi\nfor f in "$HOME"/dots/*.sh; do . "$f"; done`,
  );
  file(
    '.gitconfig',
    '[include]\n\tpath = ~/dots/git # mine\n\tpath=~/dots/work\n[Include] Path = "dots/shop"\n[core]\n\texcludesFile = ~/dots/ignored\n\thooksPath = \n\thooksPath = ~/dots/hooks',
  );
  const started = [];
  const names = 'aliases a.sh git work shop hooks/pre-commit ignored notes.md old/a.sh'.split(' ');
  for (const name of names) if (await isStarted(at(`dots/${name}`))) started.push(name);
  expect(started).toEqual(names.slice(0, 6));
});
