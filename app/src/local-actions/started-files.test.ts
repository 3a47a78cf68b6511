import { chmodSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { makeComputer } from '../permissions/test-computer.ts';
import { saveConfig } from '../settings/settings-record.ts';
import { isStarted } from './started-files.ts';

test.each<[what: string, line: string, part: string, env?: string]>([
  ['a script, with its parts beside it', 'python3|HOME/books/main.py|HOME/site', 'books/lib/shelf.py'],
  ['what an option names', 'node|--import=HOME/my tool/start.js|HOME/books/x.js', 'my tool/lib/shelf.js'],
  ['a folder’s program', 'uv|--directory=HOME/books|run|shelf', 'books/main.py'],
  ['what a shell is told', 'bash|-lc|cd ~/books; python3 main.py "$HOME/site"', 'books/lib/shelf.py'],
  ['a package, for a folder of the owner’s', 'npx|-y|@a/files|HOME/site', ''],
  ['a program by its name', 'my-books|HOME/site', 'my tool/lib/shelf.js'],
  ['code that a variable leads to', 'python3|-m|lib', 'books/lib/shelf.py', 'HOME/books'],
])('a server starts %s, and only that asks before it changes', async (_, line, part, PYTHONPATH = '') => {
  const { at, file, link } = makeComputer();
  for (const name of ['site/package.json', 'books/main.py', 'my tool/package.json']) file(name);
  chmodSync(link('bin/my-books', file('my tool/start.js')), 0o755);
  vi.stubEnv('PATH', `${at('bin')}:/usr/bin:/bin`);
  const [command = '', ...args] = line.replace(/(?<!\$)HOME/g, at('')).split('|');
  const env = { PYTHONPATH: PYTHONPATH.replace('HOME', at('')) };
  saveConfig({ local_mcp_custom: [{ name: 'a', command, args, env }] });

  const started = [];
  for (const name of ['site/build.js', 'books/main.py', 'books/lib/shelf.py', 'my tool/lib/shelf.js', 'a.py'])
    if (await isStarted(at(name))) started.push(name);
  const [folder] = part.split('/');
  expect(started).toEqual(started.filter((name) => name.split('/')[0] === folder));
  expect(started.includes(part)).toBe(Boolean(part));
});
