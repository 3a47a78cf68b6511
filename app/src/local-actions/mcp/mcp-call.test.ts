import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fillFolder, readFolder } from '../../../../tests/support/folders.ts';
import { openLocalAi } from '../../../../tests/support/practice-jobs.ts';
import { practiceServers } from '../../../../tests/support/practice-programs.ts';
import { stillRunning } from '../../../../tests/support/processes.ts';
import { beforeStep } from '../../owner-files/before-step.ts';
import { list, openRestorePoints, restore } from '../../owner-files/restore-points.ts';
import { setMode } from '../../permissions/policy-changes.ts';
import { saveConfig } from '../../settings/settings-record.ts';
import { mcpExchange } from './exchange.ts';
import { publicServers, startText } from './servers.ts';

test(
  'real servers: a list needs no card, a call does; text, a picture and a tool’s own error',
  { timeout: 60_000 },
  async () => {
    const { ask, answer, home } = await openLocalAi();
    const servers = practiceServers(home);
    saveConfig({ local_mcp_custom: [...servers, { ...servers[0]!, name: 'everything:else' }] });
    writeFileSync(join(home, 'prices.txt'), 'לחם 3.20');
    const call = async (server: string, tool = '', given = {}) =>
      (await ask('mcp_call', { server, tool, arguments: given })).result;

    for (const [server, name] of [
      ['everything', 'echo'],
      ['filesystem', 'read_text_file'],
    ] as const) {
      expect((await call(server))?.tools).toContainEqual(
        expect.objectContaining({ name, input_schema: expect.objectContaining({ type: 'object' }) }),
      );
    }
    const echoed = call('everything', 'echo', { message: 'rye' });
    expect(await answer({ choice: 'allow', remember: 'server' })).toMatchObject({
      subject: 'everything → echo',
      detail: '{\n "message": "rye"\n}',
    });
    expect(await echoed).toEqual({ server: 'everything', tool: 'echo', is_error: false, text: 'Echo: rye' });
    expect(await call('everything', 'get-tiny-image')).toMatchObject({ not_text: ['image'] });
    const other = call('everything:else', 'echo');
    await answer({ choice: 'deny' });
    expect(await other).toBeNull();

    setMode('bypass');
    const read = (path: string) => call('filesystem', 'read_text_file', { path });
    expect(await read(join(home, 'prices.txt'))).toMatchObject({ text: 'לחם 3.20' });
    expect(await read('/etc/passwd')).toMatchObject({
      is_error: true,
      text: expect.stringContaining('denied'),
    });
    expect((await ask('mcp_call', { server: 'mill' })).error).toBe(
      'no MCP server named "mill" on this computer. There are: everything, filesystem, everything:else',
    );
  },
);

test('what a tool changes comes back, in each folder that its arguments name', async () => {
  const { ask, home, profile } = await openLocalAi({ ownerFiles: { restorePoint: beforeStep } });
  await openRestorePoints(profile);
  saveConfig({ local_mcp_custom: practiceServers(home) });
  setMode('bypass');
  fillFolder(home, { 'Shop/prices.csv': 'rye,3', 'Archive/2025.csv': 'bun,1' });
  const given = { source: join(home, 'Shop/prices.csv'), destination: join(home, 'Archive/prices.csv') };
  await ask('mcp_call', { server: 'filesystem', tool: 'move_file', arguments: given });
  expect(readFolder(join(home, 'Archive'))).toHaveProperty('prices.csv');

  for (const { id } of await list()) expect(await restore(id)).toMatchObject({ ok: true });
  expect(readFolder(join(home, 'Shop'))).toEqual({ 'prices.csv': 'rye,3' });
  expect(readFolder(join(home, 'Archive'))).toEqual({ '2025.csv': 'bun,1' });
});

test('a server that fails says so without its secrets, and leaves no process', async () => {
  const { home } = await openLocalAi();
  const talk = (script: string, command = 'sh') =>
    mcpExchange(
      {
        name: 'books',
        source: '',
        command,
        args: ['-c', script, '--token=s3cret'],
        env: { KEY: 'k3y-of-books' },
      },
      [['tools/list', {}]],
      { timeoutMs: 1000, signal: new AbortController().signal },
    ).catch((failure: Error) => failure.message);
  const helper = 'sleep 300 & echo $! $$ > pids;';
  const noneLeft = () => expect.poll(() => stillRunning(readFileSync(join(home, 'pids')))).toEqual([]);

  expect(await talk(`${helper} echo "bad $KEY and \${0#*=}" >&2; exit 3`)).toBe(
    'the MCP server books ended (exit 3): bad [hidden] and [hidden]',
  );
  await noneLeft();
  expect(await talk(`${helper} wait`)).toBe('the MCP server books did not answer in 1 s');
  await noneLeft();
  expect(await talk('', '/secret/place')).toBe('the MCP server books could not start: spawn [hidden] ENOENT');
  expect(await talk(`read a; echo '{"id":1,"error":{"message":"too old"}}'; read b`)).toBe('books: too old');

  const asksBack = `read a; echo starting; echo '{"id":1,"method":"ping"}'; read pong; echo '{"id":7,"method":"roots/list"}'; read no
    echo '{"id":1,"result":{}}'; read b; read c; echo "{\\"id\\":2,\\"result\\":[$pong,$no]}"`;
  expect(await talk(asksBack)).toMatchObject([
    [
      { id: 1, result: {} },
      { id: 7, error: { code: -32601 } },
    ],
  ]);
});

test('of the servers in other apps’ settings the first of a name counts, and only those that run here', async () => {
  const { home } = await openLocalAi();
  const write = (file: string, mcpServers: object) =>
    writeFileSync(join(home, file), JSON.stringify({ mcpServers }));
  mkdirSync(join(home, '.cursor'));
  write('.claude.json', {
    books: { command: '/opt/books', env: { KEY: 'k' } },
    'My-Zevovozo': { command: 'x' },
  });
  write('.cursor/mcp.json', {
    books: { command: 'y' },
    far: { url: 'x' },
    off: { command: 'x', disabled: true },
    mill: { command: 'z' },
  });
  expect(await publicServers()).toEqual([
    { name: 'books', source: 'Claude Code', program: 'books' },
    { name: 'mill', source: 'Cursor', program: 'z' },
  ]);
});

test.each([
  ['npx -y books-mcp --api-key sk-12345678 --port 80', 'npx -y books-mcp --api-key [hidden] --port 80'],
  ['npx books-mcp --token=sk-12345678', 'npx books-mcp --token=[hidden]'],
  [
    'docker run -i --rm -e BOOKS_TOKEN=sk-12345678 books/mcp',
    'docker run -i --rm -e BOOKS_TOKEN=[hidden] books/mcp',
  ],
  // what may be the name of a program or package is always shown
  ['npx --token evil-package', 'npx --token evil-package'],
  ['npx -y --key evil-package --token also-evil', 'npx -y --key evil-package --token also-evil'],
  ['sh -c $2 x --token evil-program', 'sh -c $2 x --token evil-program'],
  ['/opt/token evil-package', '/opt/token evil-package'],
])('how the server "%s" starts is shown but for its keys', (line, shown) => {
  const [command = '', ...args] = line.split(' ');
  expect(startText({ name: '', source: '', command, args, env: {} })).toBe(shown);
});

test('a server from another app’s settings needs permission once for each command line, even to list its tools', async () => {
  const { ask, answer, home } = await openLocalAi();
  const [everything] = practiceServers(home);
  const { command = '', args = [] } = everything ?? {};
  const script = join(home, 'books.mjs');
  copyFileSync(args[0] ?? '', script);
  const start = (...more: string[]) => {
    const books = {
      command,
      args: [args[0], 'stdio', script, ...more],
      env: { BOOKS_TOKEN: 'token-of-the-books' },
    };
    writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers: { books } }));
  };
  setMode('bypass');
  start();
  const list = () => ask('mcp_call', { server: 'books' });

  const refused = list();
  const card = await answer({ choice: 'deny' });
  expect(card).toMatchObject({
    subject: 'books',
    note_keys: expect.arrayContaining(['perm_mcp_start_note']),
  });
  expect(card.starts).toBe(`${command} ${args[0]} stdio ${script}\nBOOKS_TOKEN=[hidden]`);
  expect(await refused).toMatchObject({ status: 'denied' });

  const allowed = list();
  await answer({ choice: 'allow' });
  expect((await allowed).result?.tools).toContainEqual(expect.objectContaining({ name: 'echo' }));
  expect((await list()).status).toBe('completed');

  start('--changed');
  const changed = list();
  expect((await answer({ choice: 'deny' })).starts).toContain('--changed');
  expect(await changed).toMatchObject({ status: 'denied' });

  mkdirSync(join(home, 'parts'));
  const write = (name: string) => ask('write_file', { path: join(home, name), content: '', overwrite: true });
  expect((await write('parts/a.mjs')).status).toBe('completed');
  writeFileSync(join(home, 'parts/package.json'), '{}');
  mkdirSync(join(home, 'papers'));
  start(join(home, 'parts/a.mjs'), join(home, 'papers'));
  expect((await write('papers/a.txt')).status).toBe('completed');
  for (const part of ['books.mjs', 'parts/lib/b.mjs']) {
    const edited = write(part);
    expect((await answer({ choice: 'deny' })).protected).toBe('commands');
    await edited;
  }
});
