import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openLocalAi } from '../../../../tests/support/practice-jobs.ts';
import { stillRunning } from '../../../../tests/support/processes.ts';
import { addRule, setMode } from '../../permissions/policy-changes.ts';
import type { PolicyRequest } from '../../shared/records/permission.ts';
import { stopActionService } from '../action-service.ts';
import { listJobs } from './jobs.ts';
import { locate } from './locate.ts';
import { addCustom, customAgents, setEnabled } from './programs.ts';

vi.setConfig({ testTimeout: 60_000 });

async function openJobs(options: Parameters<typeof openLocalAi>[0] = {}) {
  const local = await openLocalAi(options);
  const { home, platform, shell } = local;
  const folder = (name: string) => (mkdirSync(join(home, name), { recursive: true }), join(home, name));
  const file = (name: string, text = '') =>
    writeFileSync(join(folder(dirname(name)), name.replace(/.*\//, '')), text, { mode: 0o755 });
  const cwd = folder('work');
  return {
    ...local,
    cwd,
    folder,
    file,
    run: (payload: object) => local.ask('agent_run', { agent: 'claude', task: 'Sum up.', cwd, ...payload }),
    notes: () => platform.requests('POST /api/desktop/actions/{id}/note').map(({ body }) => body),
    scratch: () => [
      ...readdirSync(shell.app.folder('temp')),
      ...readdirSync(cwd).filter((name) => name.startsWith('.')),
    ],
  };
}

test.each([
  ['claude', 'Claude Code', 'acceptEdits', 'read_conversation tool'],
  ['codex', 'Codex', 'workspace-write', 'conversation.md'],
  ['gemini', 'Gemini CLI', 'auto_edit', 'conversation.md'],
])(
  '%s gets what the card names; its note, answer, file and upload arrive',
  async (agent, name, level, bridge) => {
    const { run, answer, cwd, folder, lastTask, notes, scratch } = await openJobs();
    const more = folder('papers');
    const report = run({
      agent,
      folders: [more, '/gone'],
      conversation: 'Rye, please',
      upload: true,
      model: 'big-1',
    });
    expect(await answer({ choice: 'allow' })).toMatchObject({
      subject: `${name} · edit\n(${cwd})`,
      run: { program: agent, access: 'edit', folder: cwd, folders: [more] },
      note_keys: ['perm_agent_run_note', 'perm_agent_run_upload_note'],
    });
    expect((await report).result).toMatchObject({
      exit_code: 0,
      answer: 'I’m done. The conversation had 11 characters.',
      files: [{ name: `practice-${agent}.md`, new: true }],
      uploads: [{ download_url: expect.stringContaining(`practice-${agent}.md`) }],
    });
    expect(lastTask(agent)).toMatchObject({ cwd, args: expect.arrayContaining([level, 'big-1']) });
    expect(lastTask(agent).brief).toContain(`- ${more}\n`);
    expect(lastTask(agent).brief).toContain(bridge);
    expect(notes()).toEqual([{ text: 'I’ve read the task and started on it.', agent_name: name }]);
    expect(scratch()).toEqual([]);
  },
);

test('an agent asks before it changes a part of an AI program here, or of the source folder that the app runs from', async () => {
  const { ask, answer, file, home } = await openJobs();
  setMode('bypass');
  for (const name of ['my tool/package.json', 'my tool/start.mjs', 'app/package.json', 'app/build/main.mjs'])
    file(name);
  addCustom({ name: 'My Tool', command: `node ~/"my tool/start.mjs" --quiet .` });
  const written = await ask('write_file', { path: join(home, 'notes.txt'), content: '' });
  expect(written.status).toBe('completed');
  const [node = '', ...started] = process.argv;
  onTestFinished(() => void (process.argv = [node, ...started]));
  process.argv = [node, join(home, 'app/build/main.mjs')];
  for (const part of ['my tool/lib/parts.mjs', 'app/src/main.ts']) {
    const changed = ask('write_file', { path: join(home, part), content: '' });
    expect((await answer({ choice: 'deny' })).protected).toBe('commands');
    expect(await changed).toMatchObject({ status: 'denied' });
  }
});

test('an owner’s own program: inputs replace no file, and twenty notes arrive, an unended last one too', async () => {
  const { run, cwd, file, notes } = await openJobs();
  setMode('bypass');
  file('work/a.txt', 'mine');
  const command = `echo $QV_ACCESS; head -2 "$QV_TASK_FILE"; mkdir node_modules; touch node_modules/x x.bin; printf "$(seq 19)\\n{}\\nlast" >> "$QV_NOTES_FILE"`;
  addCustom({ name: 'My Tool', command });
  const { result } = await run({
    agent: 'MY-TOOL',
    access: 'full',
    inputs: [
      '/api/uploads/a.txt',
      { url: '/api/uploads/a.txt', name: '.envrc' },
      { url: '/api/uploads/a.txt', name: `${'年'.repeat(100)}.txt` },
    ],
    upload: true,
  });
  expect(result).toMatchObject({
    answer: `full\nSum up.\nFiles for this task are in the working folder: a (2).txt, envrc.txt, ${'年'.repeat(80)}.txt\n`,
    files: [{ name: 'x.bin' }],
    uploads: [{ skipped: expect.stringContaining('stays on this computer') }],
  });
  expect(readFileSync(join(cwd, 'a.txt'), 'utf8')).toBe('mine');
  expect(notes().slice(18)).toMatchObject([{ text: '19' }, { text: 'last' }]);
});

test('a file that the owner closed is not uploaded, though the job changed it', async () => {
  const { run, answer, cwd, platform } = await openJobs();
  addRule({ effect: 'deny', kind: 'read_file', pattern: join(cwd, 'pay.csv') });
  addCustom({ name: 'My Tool', command: 'touch pay.csv open.csv' });
  const report = run({ agent: 'my-tool', upload: true });
  await answer({ choice: 'allow' });
  const { result } = await report;
  expect(result?.uploads).toHaveLength(2);
  expect(result?.uploads).toContainEqual({ name: 'pay.csv', skipped: expect.stringContaining('not opened') });
  expect(platform.requests('POST /api/desktop/files/upload')).toHaveLength(1);
});

test('what cannot start says why, and leaves nothing', async () => {
  const { run, ask, signOutProgram, scratch, cwd } = await openJobs();
  setMode('bypass');
  signOutProgram('codex');
  addRule({ effect: 'deny', kind: 'write_file', pattern: join(cwd, '../kept') });
  for (const [payload, why] of [
    [{ agent: 'other' }, /^no AI agent "other".*There are: claude, codex, gemini$/],
    [{ task: ' ' }, /^task is required/],
    [{ model: '--dangerously' }, /^model must begin/],
    [{ agent: 'codex' }, /^Codex is not signed in/],
    [{ inputs: ['/api/auth/me'] }, /neither a platform file nor/],
    [{ inputs: ['/api/uploads/%2e%2e/auth/me'] }, /neither a platform file nor/],
    [{ inputs: ['https://192.168.7.7/router'] }, /in the owner's own network/],
    [{ inputs: ['/api/uploads/404.png'] }, /^could not fetch .*HTTP 404$/],
    [{ inputs: ['/api/uploads/a.txt'], access: 'read', cwd: join(cwd, '../kept') }, /allows no writing/],
  ] as const) {
    expect((await run(payload)).error).toMatch(why);
  }
  expect([scratch(), listJobs()]).toEqual([[], []]);

  setEnabled(false);
  expect((await ask('agents_list')).result).toMatchObject({ enabled: false, agents: [] });
  for (const kind of ['agent_run', 'agent_signin', 'mcp_call'])
    expect((await ask(kind)).error).toMatch(/switched off/);
});

test('of five starts four run; a stop and a sign-out end each with all it started, and leave nothing', async () => {
  const { run, ask, scratch, shell, platform } = await openJobs();
  setMode('bypass');
  const starts = await Promise.all(
    Array.from({ length: 5 }, () =>
      run({ task: 'hang', conversation: 'Secret', wait_seconds: 1, upload: true }),
    ),
  );
  expect(starts.flatMap(({ error }) => error || [])).toEqual([
    expect.stringMatching(/^4 AI jobs already run/),
  ]);
  const processes = () => listJobs().map(({ output }) => /processes (.*)/.exec(output)?.[1]);
  await expect.poll(() => processes().filter(Boolean), { timeout: 20_000 }).toHaveLength(4);
  const [first, ...others] = processes();
  const job_id = listJobs()[0]?.id;
  expect(statSync(join(shell.app.folder('temp'), `qv-${job_id}-conversation.md`)).mode & 0o777).toBe(0o600);

  const { result } = await ask('agent_output', { job_id, from: 0, wait_seconds: 1 });
  expect(result?.progress).toBe(`Reading the task.\nWaiting in processes ${first}\n`);
  const again = await ask('agent_output', { job_id, from: result?.next_from, wait_seconds: 1 });
  expect(again.result).toMatchObject({ progress: '', next_from: result?.next_from });
  for (const kind of ['agent_output', 'agent_stop'])
    expect((await ask(kind, { job_id }, { agent_id: 'agent-omar' })).error).toMatch(/^no such AI job/);
  expect((await ask('agent_stop', { job_id })).result).toMatchObject({
    running: false,
    stopped: true,
    exit_code: -1,
  });
  await expect.poll(() => stillRunning(first)).toEqual([]);

  writeFileSync(join(shell.app.folder('temp'), `qv-${listJobs()[1]?.id}-notes.jsonl`), 'too late\n');
  void stopActionService('signed_out');
  expect([scratch(), listJobs()]).toEqual([[], []]);
  await expect.poll(() => stillRunning(others)).toEqual([]);
  expect(platform.requests('POST /api/desktop/actions/{id}/note')).toEqual([]);
});

test('a job above a closed place always asks, and a folder replaced by a link while the card waits starts nothing', async () => {
  const { run, answer, card, cwd, folder, home } = await openJobs();
  setMode('bypass');
  addRule({ effect: 'deny', kind: 'read_file', pattern: join(cwd, 'salaries') });
  addRule({ effect: 'deny', kind: 'write_file', pattern: join(home, 'pa*/*.csv') });
  const open = folder('open');
  expect((await run({ agent: 'gemini', access: 'read', cwd: open })).status).toBe('completed');

  for (const payload of [
    { access: 'read' },
    { access: 'read', cwd: open, folders: [cwd] },
    { cwd: folder('papers') },
  ]) {
    const report = run(payload);
    expect(await answer({ choice: 'deny' })).toMatchObject({
      remember: [],
      allow_bypass: false,
      note_keys: expect.arrayContaining(['perm_agent_run_closed_note']),
    });
    expect((await report).status).toBe('denied');
  }

  const bent = run({ folders: [open] });
  await card();
  rmSync(open, { recursive: true });
  symlinkSync(folder('.ssh'), open);
  await answer({ choice: 'allow' });
  expect((await bent).error).toMatch(/leads somewhere else now/);
});

test('the folders that its task names are saved before a job with full access', async () => {
  const saved: unknown[] = [];
  const restorePoint = async (_folder: string, _origin: object, { works_in }: PolicyRequest) =>
    void saved.push(works_in);
  const { run, folder, file } = await openJobs({ ownerFiles: { restorePoint } });
  setMode('bypass');
  const [letters, plans] = [folder('Documents/My letters'), folder('Plans')];
  file('Plans/2027 new.md');
  const task = `Mend the greeting in ${letters}, and note it in "~/Plans/2027 new.md" and/or /gone/list.\nSee https://a.example/b.`;
  for (const access of ['full', 'edit']) await run({ access, task });
  expect(saved).toEqual([[letters, plans], []]);
});

test('a reading job with nowhere to work gets a dated folder, and the owner’s recent projects', async () => {
  const { ask, answer, file, folder, home } = await openJobs();
  const shop = folder('shop');
  file('.claude/projects/a/1.jsonl', JSON.stringify({ cwd: join(shop, '.claude/worktrees/x') }));
  file('.claude/projects/b/1.jsonl', JSON.stringify({ cwd: home }));
  const report = ask('agent_run', { agent: 'claude', task: 'Look', access: 'read' }, { agent_name: 'A/B:C' });
  expect((await answer({ choice: 'deny' })).run).toMatchObject({
    folder: expect.stringMatching(/Zevovozo\/AI work\/[\d-]{10} A B C$/),
    folders: [shop],
  });
  await report;
});

test('the list tells agents no command and no path; the newest bundled program is found; own ones are limited', async () => {
  const { ask, file, home } = await openJobs();
  for (let count = 0; count < 21; count++)
    addCustom({ name: `Tool ${count % 20}`, command: 'secret-command' });
  expect(customAgents().at(-1)?.id).toBe('tool-0');
  expect(() => addCustom({ name: 'One more', command: 'x' })).toThrow('at most 20');
  expect(() => addCustom({ name: 'Claude', command: 'x' })).toThrow('Claude is already known to this app');
  const { result } = await ask('agents_list');
  expect(Object(result?.agents).slice(0, 3)).toMatchObject([
    { signed_in: true },
    { signed_in: true },
    { signed_in: null },
  ]);
  expect(JSON.stringify(result)).not.toMatch(new RegExp(`secret-command|${home}`));

  vi.stubEnv('PATH', '');
  for (const version of ['1.0.9', '1.0.10']) file(`.config/Claude/claude-code/${version}/abc/claude`);
  expect(locate('claude')).toContain('1.0.10');
});
