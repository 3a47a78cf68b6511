import { beforeEach, describe, expect, test } from 'vitest';
import { MODES, type PolicyRequest } from '../shared/records/permission.ts';
import { inspectCommand } from './command-guard.ts';
import { decide, requiresSeparateApproval } from './decision.ts';
import { addFolder, addRule, setConfine, setMode } from './policy-changes.ts';
import { alwaysAsks } from './remember-offers.ts';
import { makeComputer, type TestComputer } from './test-computer.ts';

let computer: TestComputer;
beforeEach(() => void (computer = makeComputer()));

type Fields = Partial<PolicyRequest>;
const at = (name: string) => computer.at(name);
const request = (kind: string, fields: Fields = {}): PolicyRequest => ({ kind, agent_id: 'maya', ...fields });
const verdict = (kind: string, fields?: Fields) => decide(request(kind, fields));
const decision = (kind: string, fields?: Fields) => verdict(kind, fields).decision;

function allowEverything() {
  setMode('bypass');
  addRule({ effect: 'allow', kind: '*' });
}

function addWorkFolders() {
  addFolder(computer.folder('work'), { access: 'write' });
  addFolder(computer.folder('papers'));
  addFolder(computer.folder('ruths'), { access: 'write', agentId: 'ruth' });
}

describe('protected places', () => {
  test.each(MODES)('the app’s own data is refused in mode %s, however it is named', (mode) => {
    allowEverything();
    setMode(mode);
    computer.file('profile/config.json');
    const ways = [
      verdict('read_file', { path: at('profile/config.json') }),
      verdict('list_dir', { path: at('PROFILE') }),
      verdict('open_path', { path: `${computer.link('work/in', at('profile'))}/config.json` }),
      verdict('write_file', { path: computer.link('work/not-yet', '../profile/session.bin') }),
      verdict('video_render', { path: at('a.mp4'), sources: [at('a.mov'), at('profile/config.json')] }),
      verdict('agent_run', { access: 'read', cwd: at('work'), dirs: [at('profile')] }),
      verdict('agent_run', { access: 'read', cwd: at('profile') }),
      verdict('run_command', { command: 'cat *', cwd: at('profile') }),
    ];
    for (const way of ways) expect(way).toMatchObject({ decision: 'deny', protected: 'app_data' });
  });

  test('keys, keyrings and browser profiles ask even in bypass, and nothing can be remembered', () => {
    allowEverything();
    const paths = [
      ...['.ssh/id_rsa', '.mozilla/firefox/a', '.config/chromium/Default', '.local/share/keyrings/a'].map(at),
      computer.link('work/key', at('.ssh/id_rsa')),
      computer.link('.ssh/config', computer.file('dotfiles/ssh')),
      `${computer.folder('vault')}/credentials`,
      '/etc/hosts',
    ];
    computer.link('.aws', at('vault'));
    for (const path of paths) {
      expect(verdict('read_file', { path }), path).toMatchObject({ decision: 'ask', protected: 'sensitive' });
    }
    const job = request('agent_run', { cwd: at('.ssh') });
    expect(alwaysAsks(job, decide(job))).toBe(true);
    expect(decision('read_file', { path: at('.sshd/a') })).toBe('allow');
  });
});

test('what each mode lets through', () => {
  addWorkFolders();
  setConfine(false);
  // ask, accept_edits, bypass, read_only
  const cases: [string, Fields, string][] = [
    ['notify', {}, 'allow allow allow allow'],
    ['read_file', { path: at('papers/a') }, 'allow allow allow allow'],
    ['read_file', { path: at('picked/a'), place: [at('picked')] }, 'allow allow allow allow'],
    ['read_file', { path: at('ruths/a') }, 'ask ask allow ask'],
    ['write_file', { path: at('work/a') }, 'ask allow allow deny'],
    ['write_file', { path: at('papers/a') }, 'ask ask allow deny'],
    ['write_file', { path: computer.link('work/out', at('new')) }, 'ask ask allow deny'],
    ['open_path', { path: at('work/a') }, 'ask ask allow deny'],
    ['run_command', { command: 'ls', cwd: at('work') }, 'ask ask allow deny'],
    ['view_page', { url: 'http://localhost/' }, 'ask allow allow ask'],
    ['mcp_call', { target: 'files:' }, 'allow allow allow allow'],
    ['mcp_call', { target: 'files:erase' }, 'ask ask allow deny'],
    ['mcp_call', { target: 'files:erase:' }, 'ask ask allow deny'],
    ['agent_run', { access: 'read' }, 'ask ask allow ask'],
    ['agent_run', { access: 'edit' }, 'ask ask allow deny'],
  ];
  const byMode = MODES.map((mode) => {
    setMode(mode);
    return cases.map(([kind, fields]) => decision(kind, fields));
  });
  expect(cases.map(([kind, fields], row) => [kind, fields, byMode.map((all) => all[row]).join(' ')])).toEqual(
    cases,
  );
});

test('deny beats ask beats allow, read-only beats an allow rule, and nothing stops a notice', () => {
  addRule({ effect: 'allow', kind: 'clipboard_write' });
  expect(verdict('clipboard_write')).toMatchObject({ decision: 'allow', reason: 'an allow rule matches' });
  setMode('read_only', { agentId: 'maya' });
  expect(verdict('clipboard_write')).toMatchObject({ decision: 'deny', mode: 'read_only' });
  setMode('bypass', { agentId: 'maya' });
  addRule({ effect: 'ask', kind: 'clipboard_write' });
  expect(decision('clipboard_write')).toBe('ask');
  addRule({ effect: 'deny', kind: '*', agent_id: 'maya' });
  expect(verdict('clipboard_write')).toMatchObject({ decision: 'deny', rule: { kind: '*' } });
  expect(decision('clipboard_write', { agent_id: 'ruth' })).toBe('ask');
  expect(decision('notify')).toBe('allow');
});

test('confinement begins with the first folder and holds against bypass and rules', () => {
  allowEverything();
  expect(decision('read_file', { path: at('a') })).toBe('allow');
  addWorkFolders();
  const list = `${at('work')}, ${at('papers')}`;
  const outside = (name: string) => `${at(name)} is outside the work folders this computer allows (${list})`;
  const cases: [string, Fields, string][] = [
    ['read_file', { path: at('ruths/a') }, outside('ruths/a')],
    ['read_file', { path: computer.link('work/out', at('a')) }, outside('work/out')],
    ['write_file', { path: at('papers/a') }, `${at('papers/a')} is in a read-only work folder`],
    ['list_dir', {}, `name a path inside a work folder: ${list}`],
    ['run_command', {}, `a command runs only from inside a work folder: give cwd as one of ${list}`],
    ['run_command', { cwd: at('papers') }, outside('papers')],
    ['agent_run', { cwd: at('work'), dirs: [at('papers'), at('more')] }, outside('more')],
  ];
  for (const [kind, fields, reason] of cases) {
    expect(verdict(kind, fields)).toMatchObject({ decision: 'deny', confined: true, reason });
  }
  expect(decision('run_command', { cwd: at('picked'), place: [at('picked')] })).toBe('allow');
  expect(decision('view_page', { url: 'http://localhost/' })).toBe('allow');
});

test.runIf(process.platform === 'linux')(
  'another letter case is another folder to what allows, not to what denies',
  () => {
    addFolder(computer.folder('work'));
    computer.folder('Work');
    const read = (name: string) => decision('read_file', { path: at(name), place: [at('picked')] });
    expect(['work/a', 'Work/a', 'WORK/a', 'Picked/a'].map(read)).toEqual(['allow', 'deny', 'deny', 'deny']);

    setConfine(false);
    addRule({ effect: 'allow', kind: 'read_file', pattern: at('notes') });
    addRule({ effect: 'allow', kind: 'read_file', pattern: at('Logs/*') });
    expect(['notes/a', 'Notes/a', 'Logs/a', 'logs/a'].map(read)).toEqual(['allow', 'ask', 'allow', 'ask']);

    expect(addFolder(at('Work')).folders).toHaveLength(2);
    addRule({ effect: 'deny', kind: 'read_file', pattern: at('WORK/pay') });
    addRule({ effect: 'deny', kind: 'read_file', pattern: '**.KEY' });
    expect(['Work/a', 'work/Pay/a', 'work/a.key'].map(read)).toEqual(['allow', 'deny', 'deny']);
  },
);

test('of several files the strictest verdict counts, and sources need only be readable', () => {
  addWorkFolders();
  setConfine(false);
  setMode('accept_edits');
  const render = (...sources: string[]) =>
    verdict('video_render', { path: at('work/a.mp4'), sources: sources.map(at) });
  expect(render('papers/a').decision).toBe('allow');
  addRule({ effect: 'allow', kind: 'video_render' });
  expect(render('papers/a', 'private').decision).toBe('ask');
  expect(render('private', '.ssh/a').protected).toBe('sensitive');
  addRule({ effect: 'deny', kind: 'video_probe', pattern: at('papers') });
  expect(decision('video_probe', { path: at('work/a'), sources: [at('papers/a')] })).toBe('deny');
});

test.each(['rm -rf build', 'git push --force', 'sh tidy.sh'])(
  '%s asks although a rule allows it',
  (command) => {
    allowEverything();
    const cwd = computer.folder('work');
    computer.file('work/tidy.sh', 'echo tidying\nrm -rf "$HOME"\n');
    const asked = request('run_command', { command, cwd, risk: inspectCommand(command, cwd) });
    expect(decide(asked)).toMatchObject({ decision: 'ask', reason: 'this command can destroy things' });
    expect(alwaysAsks(asked, decide(asked))).toBe(true);
    addRule({ effect: 'deny', kind: 'run_command' });
    expect(decide(asked).decision).toBe('deny');
  },
);

test('below an approved folder only an ask rule that spares the folder asks again', () => {
  const search = (name: string) => request('search_text', { path: at(name) });
  addRule({ effect: 'ask', kind: 'read_file', pattern: at('work') });
  addRule({ effect: 'ask', kind: 'read_file', pattern: '**.key' });
  expect(requiresSeparateApproval(search('work/a.txt'), search('work'))).toBe(false);
  expect(requiresSeparateApproval(search('work/a.key'), search('work'))).toBe(true);
});
