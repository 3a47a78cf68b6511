import { mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { openActions, openPracticeDevice } from '../../../tests/support/practice-actions.ts';
import { openActivityLog } from '../owner-files/activity-log.ts';
import { setMode } from '../permissions/policy-changes.ts';
import { policyView } from '../permissions/policy-file.ts';
import * as clock from '../platform/clock.ts';
import { saveConfig } from '../settings/settings-record.ts';
import type { ActionRow } from '../shared/records/action.ts';
import { stopActionService } from './action-service.ts';
import { pending } from './approval-sheet.ts';
import { entries } from './journal.ts';
import type { KindRow } from './kind-row.ts';
import * as kinds from './kinds.ts';
import { readAction } from './outbox-action.ts';
import { trackChild } from './running-children.ts';
import { watch } from './still-wanted.ts';

/** Makes every kind of action use this row until the test ends. */
function useRow(row: KindRow) {
  const rowOf = vi.spyOn(kinds, 'rowOf').mockReturnValue(row);
  onTestFinished(() => rowOf.mockRestore());
}

test('the steps come in their order, and local facts reach only the activity log', async () => {
  const steps: unknown[] = [];
  const rows: ActionRow[] = [];
  const { ask, answer, platform } = await openActions({
    ownerFiles: {
      pickedPaths: ({ conversation_id }) => [`/picked/${conversation_id}`],
      async restorePoint(folder, _origin, { place }) {
        steps.push([entries()[0]?.state, folder, place]);
        throw new Error('no room for a restore point');
      },
      record(row) {
        steps.push(['logged', entries()[0]?.state]);
        rows.push(row);
      },
    },
  });
  useRow({
    request: async () => ({ path: '/work/report.md' }),
    card: async () => ({ detail: 'All of it', protected_run: true }),
    changedFolder: () => '/work',
    async execute({ unprotected }) {
      steps.push('effect');
      return { unprotected, _local: { saved_path: '/work/report.md' } };
    },
  });

  const report = ask('write_file');
  const card = await answer({ choice: 'allow', unprotected: true });
  expect(card).toMatchObject({ agent_name: 'Maya', subject: '/work/report.md', detail: 'All of it' });
  expect(await report).toEqual({ status: 'completed', result: { unprotected: true }, error: '' });
  expect(steps).toEqual([
    ['executing', '/work', ['/picked/talk']],
    'effect',
    ['logged', 'result_pending'], // a restore needs the row, however late the platform answers the report
  ]);
  expect(rows).toMatchObject([
    { owner_id: 'owner-dana', decision: 'ask', answer: 'allowed once', saved_path: '/work/report.md' },
  ]);
  expect(entries()).toEqual([]);
  expect(platform.requests('POST /api/desktop/actions/{id}/complete')).toHaveLength(1);
});

test("the claim's fresher copy is what is judged and run, and it cannot lift a protection", async () => {
  const { ask, answer, platform } = await openActions();
  useRow({
    subject: ({ action }) => String(action.payload.command),
    execute: async ({ action, unprotected }) => ({ ...action.payload, unprotected }),
  });
  const action = { payload: { command: 'fresh' }, _unprotected: true, unprotected: true };
  platform.answer('POST /api/desktop/actions/{id}/claim', {
    body: { claim_token: 'token', action },
    times: 1,
  });
  platform.answer('POST /api/desktop/actions/{id}/complete', { status: 200 });

  const report = ask('run_command', { command: 'stale' });
  expect((await answer({ choice: 'allow' })).subject).toBe('fresh');
  platform.answer('POST /api/desktop/actions/{id}/claim', { status: 409 });
  expect((await report).result).toEqual({ command: 'fresh', unprotected: false });
});

test('the agent is told what its separate copy lacks, since a program may take that for deleted', async () => {
  const missing = { folder: '/shop', names: ['Photos'], count: 1 };
  const { ask, answer } = await openActions({ ownerFiles: { missingInCopy: () => missing } });
  useRow({ subject: () => 'tidy.py', execute: async () => ({ exit_code: 0 }) });
  const report = ask('run_command', { command: 'python3 tidy.py' });
  await answer({ choice: 'allow' });
  const not_in_copy = { files: ['Photos'], count: 1, note: expect.stringContaining('/shop') };
  expect((await report).result).toEqual({ exit_code: 0, not_in_copy });
});

test('every early end has its own report and no effect', async () => {
  const refusal = (_origin: unknown, { kind }: { kind: string }) =>
    kind === 'notify' ? 'not here' : undefined;
  const { ask, answer, card, platform, shell } = await openActions({ ownerFiles: { refusal } });
  const copy = (more = {}) => ask('clipboard_write', { text: 'secret' }, more);
  const now = () => Date.now() / 1000;

  const declined = copy();
  await answer({ choice: 'deny' });
  expect(await declined).toEqual({ status: 'denied', result: null, error: 'the owner declined' });

  const stopped = copy({ run_id: 'stopped' });
  await card();
  platform.withdrawActions('stopped');
  await answer({ choice: 'allow' });

  const ends = [
    await stopped,
    await copy({ expires_at: now() - 1 }),
    await ask('constructor'),
    await ask('notify'),
  ];
  expect(ends).toMatchObject([
    { status: 'cancelled', result: { code: 'run_stopped' } },
    { status: 'expired', result: { code: 'expired_before_start' } },
    { status: 'failed', result: { code: 'unsupported_kind' } },
    { status: 'denied', result: { code: 'policy_denied', reason: 'not here' } },
  ]);
  expect(shell.desktop.clipboard.text).toBe('');
  expect(shell.desktop.notices.shown).toEqual([]);
});

test('nothing is written in the place of an encrypted folder that the owner closes while they are asked', async () => {
  let reason = '';
  const { ask, answer } = await openActions({ ownerFiles: { refusal: async () => reason } });
  const execute = vi.fn(async () => ({}));
  useRow({ subject: () => 'letter', execute });
  const report = ask('write_file');
  await expect.poll(pending).toBe(1);
  reason = 'closed';
  await answer({ choice: 'allow' });
  expect(await report).toMatchObject({ status: 'denied', result: { reason: 'closed' } });
  expect(execute).not.toHaveBeenCalled();
});

test('a card is there at once, and is judged again by the rules that the previous answer added', async () => {
  const answers: string[] = [];
  const { ask, answer, card } = await openActions({
    ownerFiles: { record: (row) => answers.push(row.answer) },
  });
  const first = ask('open_url', { url: 'https://mill.example/a' });
  await card();
  const second = ask('open_url', { url: 'https://mill.example/b' });
  await expect.poll(pending).toBe(2);

  await answer({ choice: 'allow', remember: 'site' });
  await Promise.all([first, second]);
  const third = ask('open_url', { url: 'https://other.example/' });
  await answer({ choice: 'allow', remember: 'site', bypass_hours: 8 });
  await third;
  expect(answers).toEqual([
    'allowed (rule: open_url(https://mill.example/*))',
    'automatic',
    'allowed (bypass for 8h)',
  ]);
  expect(policyView()).toMatchObject({ effective_mode: 'bypass', rules: { length: 2 } });
});

test('a new rule settles all cards that wait, and what was allowed but has not begun', async () => {
  const done: string[] = [];
  let endFirst = () => {};
  const { ask, answer } = await openActions();
  useRow({
    keys: () => ['shell'],
    request: async ({ payload }) => ({ command: String(payload.command), cwd: '/' }),
    async execute({ request: { command = '' } }) {
      if (command === 'long') await new Promise<void>((end) => (endFirst = end));
      done.push(command);
      return {};
    },
  });
  const long = ask('run_command', { command: 'long' });
  await answer({ choice: 'allow' });
  const allowed = ask('run_command', { command: 'tidy a' });
  await answer({ choice: 'allow' });
  const waiting = ['b', 'c', 'd'].map((name) => ask('run_command', { command: `tidy ${name}` }));
  await expect.poll(pending).toBe(3);
  await answer({ choice: 'deny', remember: 'deny_rule' });
  await expect.poll(pending).toBe(0);
  endFirst();
  await long;
  const outcomes = await Promise.all([allowed, ...waiting]);
  expect(outcomes.map(({ status }) => status)).toEqual(Array(4).fill('denied'));
  expect(done).toEqual(['long']);
});

test('a new rule also counts for a card that is still being made, and for a restore point', async () => {
  const done: string[] = [];
  const paused = new Map<string, () => void>();
  const atStep = (name: string) => new Promise<undefined>((goOn) => paused.set(name, () => goOn(undefined)));
  const { ask, answer } = await openActions({ ownerFiles: { restorePoint: () => atStep('restore point') } });
  useRow({
    request: async ({ payload }) => ({ command: String(payload.command), cwd: '/' }),
    card: async ({ request: { command } }) => (command === 'tidy b' ? atStep('card').then(() => ({})) : {}),
    changedFolder: () => '/',
    execute: async ({ request: { command = '' } }) => (done.push(command), {}),
  });
  const allowed = ask('run_command', { command: 'tidy a' });
  await answer({ choice: 'allow' });
  const begun = ask('run_command', { command: 'tidy b' });
  await expect.poll(() => [...paused.keys()]).toEqual(['restore point', 'card']);
  const refused = ask('run_command', { command: 'tidy c' });
  await answer({ choice: 'deny', remember: 'deny_rule' });
  for (const goOn of paused.values()) goOn();
  const outcomes = await Promise.all([allowed, begun, refused]);
  expect(outcomes.map(({ status }) => status)).toEqual(Array(3).fill('denied'));
  expect(done).toEqual([]);
});

test('an action that has ended is not done again when the platform grants it again', async () => {
  const { ask, answer, platform } = await openActions();
  const execute = vi.fn(async () => ({}));
  useRow({ execute });
  const first = ask('run_command', {}, { id: 'one' });
  await answer({ choice: 'allow' });
  await first;
  expect(await platform.queueAction({ id: 'one', kind: 'run_command' }).outcome).toMatchObject({
    status: 'completed',
    result: { code: 'already_done' },
  });
  expect(execute).toHaveBeenCalledOnce();
});

test('while something runs, what needs the same thing is asked about at once, and says what it waits for', async () => {
  const done: string[] = [];
  const { ask, answer, card } = await openActions();
  const ends = new Map<unknown, () => void>();
  useRow({
    keys: ({ payload }) => (payload.video ? ['video:render'] : ['shell']),
    subject: ({ action }) => String(action.payload.name),
    async execute({ action: { payload } }) {
      if (payload.isLong) await new Promise<void>((end) => ends.set(payload.name, end));
      done.push(String(payload.name));
      return {};
    },
  });

  const build = ask('run_command', { name: 'build', isLong: true });
  await answer({ choice: 'allow' });
  await expect.poll(() => ends.size).toBe(1);
  const video = ask('video_render', { name: 'video', video: true });
  expect((await answer({ choice: 'allow' })).waits_for).toBe(undefined);
  await video;

  const other = { conversation_id: 'other', agent_id: 'agent-noa' };
  const declined = ask('run_command', { name: 'declined' }, other);
  expect((await answer({ choice: 'deny' })).waits_for).toEqual(['build']);
  expect((await declined).status).toBe('denied');

  const late = ask('run_command', { name: 'late' }, other);
  const test = ask('run_command', { name: 'test' }, { ...other, expires_at: 0 });
  await answer({ choice: 'allow' });
  await expect.poll(async () => (await card()).subject).toBe('test');
  await answer({ choice: 'allow' });
  const inAnHour = vi.spyOn(clock, 'platformNow').mockReturnValue(Date.now() + 3_600_000);
  onTestFinished(() => inAnHour.mockRestore());
  ends.get('build')!();
  await Promise.all([build, test]);
  expect((await late).result).toEqual({ code: 'expired_before_start' });
  expect(done).toEqual(['video', 'build', 'test']);
});

test('edits of one file that are asked for together are made one after the other', async () => {
  const folder = makeFolder({ 'list.txt': 'one\n' });
  const path = join(folder, 'list.txt');
  const { ask, answer, profile } = await openActions();
  await openActivityLog(profile);
  const edit = (old_text: string, new_text: string) =>
    ask('edit_file', { path, edits: [{ old_text, new_text }] });
  const reports = [edit('one', 'two')];
  await expect.poll(pending).toBe(1);
  reports.push(edit('two', 'three'));
  await expect.poll(pending).toBe(2);
  await answer({ choice: 'allow' });
  expect((await answer({ choice: 'allow' })).change).toMatchObject({ added: 1, removed: 1 });
  expect(await Promise.all(reports)).toMatchObject([{ status: 'completed' }, { status: 'completed' }]);
  expect(readFileSync(path, 'utf8')).toBe('three\n');
});

test('"never allow" closes the folder that the card showed, wherever its link leads by then', async () => {
  const folder = makeFolder({ 'private/': '', 'other/': '', link: { link: 'private' } });
  const { ask, answer, card } = await openActions();
  const report = ask('list_dir', { path: join(folder, 'link') });
  await card();
  rmSync(join(folder, 'link'));
  symlinkSync('other', join(folder, 'link'));
  await answer({ choice: 'deny', remember: 'deny_rule' });
  await report;
  expect(policyView().rules).toMatchObject([{ effect: 'deny', pattern: join(folder, 'private') }]);
});

test('a stop ends children and cards, and waits for every report', async () => {
  const { ask, card, platform } = await openActions();
  const running = (end: (reason: string) => Record<string, unknown>) =>
    new Promise<string>((stopped) => onTestFinished(trackChild(stopped))).then(end);
  let cardIsShaped = () => {};
  let begun = 0;
  useRow({
    card: ({ action }) => (action.payload.slow ? new Promise((made) => (cardIsShaped = () => made({}))) : {}),
    execute({ action }) {
      begun++;
      return running((cancel_reason) => {
        if (action.payload.breaks) throw new Error('cut off');
        return { cancelled: true, cancel_reason };
      });
    },
  });
  const reports = [
    ask('notify'),
    ask('notify', { breaks: true }),
    ask('screenshot'),
    ask('screenshot', { slow: true }),
  ];
  await card();
  await expect.poll(() => [begun, entries().length]).toEqual([2, 4]);

  const stopping = stopActionService('signed_out');
  cardIsShaped();
  await stopping;
  expect(platform.requests('POST /api/desktop/actions/{id}/complete')).toHaveLength(4);
  expect(await Promise.all(reports)).toMatchObject([
    { status: 'cancelled', error: expect.stringContaining('sign-out or quit') },
    { status: 'cancelled', result: { code: 'outcome_unknown', may_have_partial_effects: true } },
    {
      status: 'cancelled',
      result: { code: 'not_started' },
      error: 'the app stopped while awaiting approval',
    },
    { status: 'cancelled', result: { code: 'not_started' } },
  ]);
});

test('no effect starts without the journal, but one that ran is reported without it', async () => {
  const { ask, answer, profile, shell } = await openActions();
  const file = join(profile, 'action-journal.json');
  const breakJournal = () => {
    rmSync(file);
    mkdirSync(file);
  };

  const unstarted = ask('clipboard_write', { text: 'never' });
  await answer({ choice: 'allow' });
  breakJournal();
  expect((await unstarted).status).toBe('failed');
  expect((await ask('notify')).status).toBe('failed');
  expect([shell.desktop.clipboard.text, shell.desktop.notices.shown]).toEqual(['', []]);

  rmSync(file, { recursive: true });
  useRow({ execute: async () => (breakJournal(), { done: true }) });
  expect(await ask('notify')).toMatchObject({ status: 'completed', result: { done: true } });
});

test('a report is held back when the owner changed under its action', async () => {
  const { ask, platform } = await openActions();
  setMode('bypass');
  useRow({ execute: async () => ({ owner: saveConfig({ owner_id: 'owner-tom' }).owner_id }) });
  await ask('screenshot');
  expect(platform.requests('POST /api/desktop/actions/{id}/complete')).toEqual([]);
  expect(entries()).toMatchObject([{ state: 'result_pending', owner_id: 'owner-dana', attempts: 1 }]);
});

test("a card's watch outlasts failures, ends at the platform's no, and gives up on a platform without the route", async () => {
  const { platform } = await openPracticeDevice();
  const route = (id: string) => `GET /api/desktop/actions/${id}/state`;
  platform.answer(route('stopped'), { body: { live: false } });
  platform.answer(route('stopped'), { status: 500, times: 5 });
  const older = watch(readAction({ id: 'older' }), { pollMs: 1 });
  const stopped = watch(readAction({ id: 'stopped' }), { pollMs: 5 });

  await expect.poll(() => stopped.signal.aborted).toBe(true);
  expect([platform.requests(route('stopped')).length, platform.requests(route('older')).length]).toEqual([
    6, 1,
  ]);
  expect(older.signal.aborted).toBe(false);
});
