import { cpSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, makeFolder, readFolder } from '../../../../tests/support/folders.ts';
import { openActions } from '../../../../tests/support/practice-actions.ts';
import { startAside, stillRunning, twoSleepers, withWindow } from '../../../../tests/support/processes.ts';
import { findProgram } from '../../foundation/find-program.ts';
import { beforeStep } from '../../owner-files/before-step.ts';
import { list, openRestorePoints, preview, restore } from '../../owner-files/restore-points.ts';
import { catchUp } from '../../owner-files/step-watch.ts';
import { MOMENT_MS } from '../../owner-files/watched-folder.ts';
import { addFolder, setMode } from '../../permissions/policy-changes.ts';
import { loadPolicy } from '../../permissions/policy-file.ts';
import { stopActionService } from '../action-service.ts';
import { leftRunning, stopLeft } from '../left-running.ts';
import { listJobs, ownerStop } from './background-jobs.ts';
import { runInForeground } from './commands.ts';
import { protectedRuns } from './protected-run.ts';

async function openUnasked(options?: Parameters<typeof openActions>[0]) {
  const actions = await openActions(options);
  setMode('bypass');
  const resultOf = async (kind: string, payload: Record<string, unknown>) =>
    (await actions.ask(kind, payload)).result ?? {};
  const inBackground = (command: string, cwd = '') =>
    resultOf('run_command', { command, cwd, background: true });
  return { ...actions, resultOf, inBackground };
}

const letters = (count: number) => `head -c ${count} /dev/zero | tr '\\0' x`;
const waitFor = (file: string) => `until [ -e ${file} ]; do sleep 0.02; done`;
const run = (command: string, cwd = '', seconds = 60) => runInForeground(command, cwd, seconds, () => {});

test('a command runs in its folder after the restore point, reads no input, and answers how it ended', async () => {
  const cwd = makeFolder();
  const restorePoint = async (folder: string) => writeFileSync(join(folder, 'saved'), '');
  const { ask, resultOf } = await openUnasked({ ownerFiles: { restorePoint } });

  expect(await resultOf('run_command', { command: 'cat; ls; echo no >&2; exit 3', cwd })).toEqual({
    exit_code: 3,
    timed_out: false,
    cancelled: false,
    cancel_reason: '',
    timeout_seconds: 60,
    stdout: 'saved\n',
    stderr: 'no\n',
  });
  for (const [asked, applied] of [
    [1, 5],
    [1000, 290],
    ['soon', 60],
  ]) {
    const result = await resultOf('run_command', { command: 'true', cwd, timeout_seconds: asked });
    expect(result.timeout_seconds).toBe(applied);
  }
  expect(await ask('run_command', { command: ' ' })).toMatchObject({
    status: 'failed',
    error: 'command is required',
  });
});

test('what a command without a folder of its own deletes can be restored', async () => {
  const { resultOf, profile } = await openUnasked({ ownerFiles: { restorePoint: beforeStep } });
  await openRestorePoints(profile);
  const folder = makeFolder({ 'prices.csv': 'rye,3' });
  await resultOf('run_command', { command: `rm '${folder}/prices.csv'` });
  const [point] = await list();
  expect(await restore(point?.id ?? '')).toMatchObject({ ok: true, came_back: 1 });
});

test.runIf(process.platform === 'linux')(
  'a server in the background makes nobody else’s work the agent’s, whatever command runs beside it',
  async () => {
    const { resultOf, inBackground, profile } = await openUnasked({
      ownerFiles: { restorePoint: beforeStep },
    });
    await openRestorePoints(profile);
    const files = { page: 'old', prices: 'old', gone: 'old', mine: 'old', orders: 'rye\n', stock: 'rye\0' };
    const folder = makeFolder(files);
    const server = `exec >log 5>>orders 6>>stock 7>new-orders; echo built > cache
      until grep -q new page; do sleep .05; done
      echo sold; echo sold >&5; echo sold >&6; echo sold >&7; sleep 60`;
    const { job_id } = await inBackground(server, folder);
    await pause(MOMENT_MS);
    await catchUp(); // on a busy computer, comparing the folder after the first two seconds takes a while
    fillFolder(folder, { prices: 'mine', order: 'mine' });
    rmSync(join(folder, 'gone'));
    const command = 'echo new > page; until [ -s new-orders ]; do sleep .01; done';
    await resultOf('run_command', { command, cwd: folder });
    await resultOf('command_stop', { job_id });
    const plan = await preview((await list()).at(-1)?.id ?? '');
    expect(plan.ok && plan.files.map(({ rel, yours = 'agent' }) => `${rel} ${yours}`)).toEqual([
      'cache agent',
      'gone maybe',
      'log agent',
      'new-orders maybe',
      'order maybe',
      'orders maybe',
      'page agent',
      'prices maybe',
      'stock maybe',
    ]);
  },
);

test.runIf(process.platform === 'linux')(
  'the owner is asked before a command ends a program that no agent has started',
  async () => {
    const { resultOf, ask, card, answer, inBackground } = await openUnasked();
    const cwd = makeFolder();
    const name = `till${process.pid}`;
    cpSync('/bin/sleep', join(cwd, name));
    const pid = startAside(`exec ./${name} 60`, cwd);
    const listen =
      'import socket, time; s = socket.create_server(("", 0)); print(s.getsockname()[1]); time.sleep(60)';
    startAside(`exec /usr/bin/python3 -uc '${listen}' > port`, cwd);
    await expect.poll(() => readFolder(cwd)['port']).toMatch(/\d/);
    const port = String(readFolder(cwd)['port']).trim();
    const byName = [`pkill ${name}`, `killall -9 ${name}`, `kill $(pidof ${name})`];
    const listed = `ps aux | grep '[t]ill${process.pid}' | awk '{print $2}' | xargs kill`;
    fillFolder(cwd, { 'tmp/till.pid': `${pid}\n` });
    const noted = [
      'kill $(cat tmp/till.pid)',
      'cd tmp; kill -HUP `cat till.pid`',
      'xargs kill < tmp/till.pid',
    ];
    for (const command of [...byName, listed, `kill ${pid}`, ...noted, `fuser -k ${port}/tcp`]) {
      const report = ask('run_command', { command, cwd });
      expect(await card()).toMatchObject({ risk: [{ id: 'kill_processes', severity: 'danger' }] });
      await answer({ choice: 'deny' });
      expect((await report).status).toBe('denied');
    }
    process.kill(pid);
    await inBackground(`exec ./${name} 60`, cwd);
    expect(await resultOf('run_command', { command: `pkill ${name}`, cwd })).toMatchObject({ exit_code: 0 });
  },
);

test.runIf(process.platform === 'linux')(
  'the owner can stop what a command has left running, with all that it has started',
  async () => {
    const { resultOf } = await openUnasked();
    const cwd = makeFolder();
    const loop = 'while sleep 0.1; do echo x >> log; done';
    await resultOf('run_command', { command: `nohup sh -c '${loop}' > /dev/null 2>&1 &`, cwd });
    const [left, ...others] = await leftRunning();
    expect([left, others]).toMatchObject([{ command: `sh -c ${loop}`, cwd }, []]);
    expect(await stopLeft(left!.id)).toBe(true);
    await expect.poll(leftRunning).toEqual([]);
    expect(await stopLeft(left!.id)).toBe(false);
  },
);

test('an answer covers the files and the folder as they were when the card was made', async () => {
  const folder = makeFolder({
    'a/tidy.sh': 'echo tidy',
    'a/all.sh': 'python3 *.py',
    'a/build/x': '',
    'a/part/': '',
    'b/': '',
    here: { link: 'a' },
  });
  const { ask, card, answer } = await openActions();
  const cwd = join(folder, 'here');
  async function allowAfter(command: string, meanwhile: () => void) {
    const report = ask('run_command', { command, cwd });
    const shown = await card();
    expect(shown).toMatchObject({ risk: [], real_place: join(folder, 'a') });
    meanwhile();
    const before = readFolder(folder);
    await answer({ choice: 'allow', remember: 'command' });
    async function nextCard() {
      await expect.poll(async () => (await card()).id).not.toBe(shown.id);
      expect([readFolder(folder), loadPolicy().rules]).toEqual([before, []]);
      return card();
    }
    return { report, nextCard };
  }

  const rewritten = await allowAfter('sh tidy.sh', () => writeFileSync(join(cwd, 'tidy.sh'), 'rm -r build'));
  const { changed = [], ...second } = await rewritten.nextCard();
  expect(changed).toMatchObject([{ path: join(cwd, 'tidy.sh'), change: { added: 1, removed: 1 } }]);
  expect(second).toMatchObject({ risk: [{ id: 'recursive_delete', in: 'tidy.sh' }], remember: [] });
  await answer({ choice: 'allow' });
  expect((await rewritten.report).result).toMatchObject({ exit_code: 0 });
  expect(Object.keys(readFolder(folder))).not.toContain('a/build/x');

  const made = await allowAfter('python3 -m tool', () => writeFileSync(join(cwd, 'tool.py'), 'print(1)'));
  expect((await made.nextCard()).changed).toMatchObject([{ path: join(cwd, 'tool.py') }]);
  await answer({ choice: 'deny' });
  await made.report;

  const found = await allowAfter('f=ool; python3 [t]$f.p?', () =>
    writeFileSync(join(cwd, 'tool.py'), 'print(2)'),
  );
  expect((await found.nextCard()).changed).toMatchObject([{ path: join(cwd, 'tool.py') }]);
  await answer({ choice: 'deny' });
  await found.report;

  const joined = await allowAfter('python3 to*.py', () => writeFileSync(join(cwd, 'toa.py'), 'print(3)'));
  expect((await joined.nextCard()).changed).toMatchObject([{ path: join(cwd, 'toa.py') }]);
  await answer({ choice: 'deny' });
  await joined.report;

  for (const [command, name] of [
    ['python3 tool.py', 'csv.py'],
    ['sh all.sh', 'json.py'],
    ['awk -frules.awk a', 'rules.awk'],
    ['sh $(pwd)/rules.txt', 'rules.txt'],
    ['tsx rules', 'rules.ts'],
    ['env -C part sh tidy', 'part/tidy'],
    ['make -Cpart -f rules.txt', 'part/rules.txt'],
    ['find . -name "cle*" -exec sh {} +', 'part/clean'],
    [`php -r 'include"rules.php";'`, 'rules.php'],
  ] as const) {
    const loaded = await allowAfter(command, () => writeFileSync(join(cwd, name), 'print(4)'));
    expect((await loaded.nextCard()).changed).toMatchObject([{ path: join(cwd, name) }]);
    await answer({ choice: 'deny' });
    await loaded.report;
  }

  const bent = await allowAfter('touch made', () => {
    rmSync(cwd);
    symlinkSync('b', cwd);
  });
  expect((await bent.report).error).toContain('leads somewhere else now');
  expect(Object.keys(readFolder(folder))).not.toContain('b/made');
});

test('a command can be allowed although a file that it names changes all the time', async () => {
  const cwd = makeFolder({ 'orders.db': '', 'state.json': '{}' });
  const { ask, card, answer } = await openActions();
  let orders = 0;
  const write = {
    'orders.db': () => writeFileSync(join(cwd, 'orders.db'), Buffer.from([255, orders++])),
    'state.json': () => writeFileSync(join(cwd, 'state.json'), `{ "orders": ${orders++} }`),
  };
  for (const [name, last] of [
    ['orders.db', {}],
    ['state.json', { remember: 'command' }],
  ] as const) {
    const report = ask('run_command', { command: `wc -c ${name} && true`, cwd });
    const { id } = await card();
    write[name]();
    await answer({ choice: 'allow' });
    await expect.poll(async () => (await card()).id).not.toBe(id);
    expect((await card()).changed).toMatchObject([{ path: join(cwd, name) }]);
    write[name]();
    await answer({ choice: 'allow', ...last });
    expect((await report).result).toMatchObject({ exit_code: 0 });
  }
});

test('a command for all photos can be allowed while customers upload more, but not while other files join', async () => {
  const photo = Buffer.from([255, 216, 0]);
  const cwd = makeFolder({ '1.jpg': photo, '1.so': photo });
  const { ask, card, answer } = await openActions();
  const photos = ask('run_command', { command: 'for f in *.jpg; do touch "$f"; done', cwd });
  await card();
  fillFolder(cwd, { '2.jpg': photo });
  await answer({ choice: 'allow' });
  expect((await photos).result).toMatchObject({ exit_code: 0 });
  for (const [name, content] of [
    ['2.so', photo],
    ['3.jpg', 'rm -r .'],
  ] as const) {
    const report = ask('run_command', { command: 'for f in *.jpg *.so; do . "./$f"; done', cwd });
    const { id } = await card();
    fillFolder(cwd, { [name]: content });
    await answer({ choice: 'allow' });
    await expect.poll(async () => (await card()).id).not.toBe(id);
    expect((await card()).changed).toMatchObject([{ path: join(cwd, name) }]);
    await answer({ choice: 'deny' });
    await report;
  }
});

test.each(['accept_edits', 'ask'])(
  'in mode %s a command that comes with an edit of what it loads is asked about once',
  async (mode) => {
    const cwd = makeFolder({ 'tool.py': 'import prices' });
    const restorePoint = (_folder: string, _origin: unknown, { kind }: { kind: string }) =>
      pause(kind === 'write_file' ? 800 : 0);
    const { ask, card, answer } = await openActions({ ownerFiles: { restorePoint } });
    addFolder(cwd, { access: 'write' });
    setMode(mode);
    const edit = { path: join(cwd, 'prices.py'), content: 'print(2)' };
    const [edited, ran] = [ask('write_file', edit), ask('run_command', { command: 'python3 tool.py', cwd })];
    if (mode === 'ask') await answer({ choice: 'allow' });
    await card();
    expect((await edited).status).toBe('completed');
    await answer({ choice: 'allow' });
    expect((await ran).result).toMatchObject({ stdout: '2\n' });
  },
);

test('a command that cannot start gives an answer and does not reject', async () => {
  const folder = makeFolder({ file: '' });
  for (const result of [
    run('true', join(folder, 'missing')),
    run('true', join(folder, 'file')),
    run('echo \0'),
  ]) {
    expect(await result).toMatchObject({ exit_code: -1, timed_out: false, stdout: '', stderr: '' });
  }
});

test.runIf(findProgram('ss'))('a program with a window stays open when the time is over', async () => {
  const folder = makeFolder();
  const write = await withWindow('time.sleep(4); open("letter", "w").write("typed")');
  expect(await run(write, folder, 1)).toMatchObject({ stays_open: true });
  await expect.poll(() => readFolder(folder), { timeout: 5000 }).toEqual({ letter: 'typed' });
});

test('long output loses its middle, and endless output ends the command', async () => {
  expect(await run(letters(40_000))).not.toHaveProperty('truncated');
  expect(await run(`printf A; ${letters(99_998)}; printf Z`)).toMatchObject({
    stdout: `A${'x'.repeat(19_999)}\n… [60000 characters left out] …\n${'x'.repeat(19_999)}Z`,
    truncated: true,
    dropped_characters: 60_000,
  });
  expect(await run('yes')).toMatchObject({
    exit_code: -1,
    timed_out: false,
    truncated: true,
    output_overflow: true,
  });
});

test('jobs are read from a position, by the agent that started them only', async () => {
  const { ask, resultOf, inBackground, heard } = await openUnasked();
  const cwd = makeFolder();
  const { job_id, ...first } = await inBackground(
    `echo one; ${waitFor('go')}; echo two >&2; ${waitFor('end')}; exit 4`,
    cwd,
  );
  expect(first).toMatchObject({
    running: true,
    exit_code: null,
    output: 'one\n',
    next_from: 4,
    background: true,
  });

  for (const kind of ['command_output', 'command_stop']) {
    expect((await ask(kind, { job_id }, { agent_id: 'another' })).error).toMatch(
      /^no such background command/,
    );
  }
  const next = resultOf('command_output', { job_id, from: 4, wait_seconds: 60 });
  const all = resultOf('command_output', { job_id, wait_seconds: 60 });
  writeFileSync(join(cwd, 'go'), '');
  expect(await next).toMatchObject({ running: true, output: 'two\n', next_from: 8 });
  writeFileSync(join(cwd, 'end'), '');
  expect(await all).toMatchObject({ running: false, exit_code: 4, output: 'one\ntwo\n' });
  expect(heard('command:output').at(-1)).toMatchObject({ id: job_id, text: '', ended: true, exit_code: 4 });
  expect(ownerStop(String(job_id))).toBe(false);
});

test('of a job only the newest output is held, and one that cannot start says why', async () => {
  const { resultOf, inBackground } = await openUnasked();
  const { job_id } = await inBackground(`${letters(499_999)}; printf Z`);
  await resultOf('command_output', { job_id, wait_seconds: 60 });
  expect(await resultOf('command_output', { job_id, from: 0 })).toMatchObject({
    output: `${'x'.repeat(39_999)}Z`,
    next_from: 500_000,
    truncated: true,
  });
  expect(listJobs().at(-1)?.output).toHaveLength(8000);

  expect(await inBackground('true', '/no/such/folder')).toMatchObject({
    exit_code: -1,
    output: expect.stringContaining('ENOENT'),
    note: 'It already ended.',
  });
});

test('a ninth job has to wait for a stop, and the end of the service ends and forgets them all', async () => {
  const { ask, resultOf, inBackground, heard } = await openUnasked();
  const jobs = await Promise.all(Array.from({ length: 8 }, () => inBackground(twoSleepers)));
  const { error } = await ask('run_command', { command: 'true', background: true });
  expect(error).toMatch(/^8 commands already run in the background/);
  for (const { job_id } of jobs) expect(error).toContain(job_id);

  const stopped = await resultOf('command_stop', { job_id: jobs[0]?.job_id });
  expect(stopped).toMatchObject({ running: false, exit_code: -1, stopped: true });
  expect(await inBackground('true')).toHaveProperty('job_id');

  const heardBefore = heard('command:output');
  await stopActionService();
  expect(listJobs()).toEqual([]);
  await expect.poll(() => stillRunning(jobs.map(({ output }) => output))).toEqual([]);
  expect(heard('command:output')).toEqual(heardBefore);
});

test('where commands run protected, only the owner’s choice on the card makes an ordinary run', async () => {
  const { ask, answer } = await openActions();
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(protectedRuns, 'wanted').mockReturnValue(true);
  vi.spyOn(protectedRuns, 'run').mockRejectedValue(new Error('handed to the protected run'));
  async function allowed(payload: object, unprotected?: true) {
    const report = ask('run_command', { command: 'echo plain', ...payload });
    expect(await answer({ choice: 'allow', unprotected })).toMatchObject({ protected_run: true });
    return report;
  }

  expect((await allowed({ unprotected: true, _unprotected: true })).error).toBe(
    'handed to the protected run',
  );
  expect((await allowed({ background: true })).error).toMatch(/cannot stay in the background/);
  expect((await allowed({}, true)).result).toMatchObject({ stdout: 'plain\n' });
  expect((await allowed({ background: true }, true)).result).toMatchObject({ output: 'plain\n' });
});
