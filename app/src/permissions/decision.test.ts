import { chmodSync } from 'node:fs';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { MODES, type PolicyRequest } from '../shared/records/permission.ts';
import { inspectCommand } from './command-guard.ts';
import { decide, requiresSeparateApproval } from './decision.ts';
import { addFolder, addRule, confirmStart, setConfine, setMode } from './policy-changes.ts';
import { loadPolicy } from './policy-file.ts';
import { alwaysAsks, rememberOptions } from './remember-offers.ts';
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

  test('the app’s own program, keys, keyrings and browser profiles ask even in bypass, and nothing can be remembered', () => {
    allowEverything();
    onTestFinished(() => void vi.unstubAllGlobals());
    vi.stubGlobal('__qvLoader', { installation: computer.folder('apps/zevovozo') });
    const paths = [
      ...['.ssh/id_rsa', '.mozilla/firefox/a', '.config/chromium/Default', '.local/share/keyrings/a'].map(at),
      computer.link('work/key', at('.ssh/id_rsa')),
      computer.link('.ssh/config', computer.file('dotfiles/ssh')),
      `${computer.folder('vault')}/credentials`,
      at('apps/zevovozo/src/main.mjs'),
      '/etc/hosts',
    ];
    computer.link('.aws', at('vault'));
    for (const path of paths) {
      expect(verdict('read_file', { path }), path).toMatchObject({ decision: 'ask', protected: 'sensitive' });
    }
    const job = request('agent_run', { cwd: at('.ssh') });
    expect(alwaysAsks(job, decide(job))).toBe(true);
    expect(verdict('read_file', { path: at('.sshd/a') }).protected).not.toBe('sensitive');
  });

  test('logins ask to be read or written, and what some program runs or takes its commands from to be written', () => {
    allowEverything();
    addFolder(computer.at('.'), { access: 'write' });
    computer.link('.bash_aliases', computer.file('dotfiles/aliases'));
    computer.link('.config/autostart', computer.folder('linked/autostart'));
    chmodSync(computer.file('work/backup.sh', '#!/bin/sh'), 0o755);
    vi.stubEnv('PATH', `${at('tools')}:${at('python/bin')}:/usr/bin`);
    const settings = `.bashrc .profile .claude.json .cursor/mcp.json .config/gh/hosts.yml .config/autostart/a.desktop
      .thunderbird/a dotfiles/aliases linked/autostart/a`;
    const logins = `.netrc .git-credentials work/.env work/.env.local work/.npmrc work/.git/config work/server.pem work/client_secret_1.json
      work/prod.env work/server.key work/id_rsa.bak work/credentials.csv work/new_user_credentials.csv work/.env.old~
      work/env.production work/id_ed25519_work work/deploy_key work/token.json work/Passwords.docx work/bitwarden_export_2026.csv work/סיסמאות.docx`;
    const commands = `work/.git/hooks/pre-commit work/.vscode/tasks.json work/.envrc work/.github/workflows/a.yml
      work/HEAD work/shop.git/config work/package.json work/Makefile work/Taskfile.yml work/AGENTS.md work/pyproject.toml work/shop.code-workspace Desktop/shop.desktop work/backup.sh bin/a tools/a
      node_modules/a/index.js work/node_modules/a/index.js work/venv/lib/site-packages/a.py work/venv/bin/activate
      python/bin/a python/lib/json.py work/eslint.config.js work/--checkpoint-action=exec=a work/-T/a.txt work/Cargo.toml work/binding.gyp work/yarn.lock work/package-lock.json
      work/Vagrantfile work/shop.csproj work/shop.csproj.user work/renv/activate.R work/Directory.Build.targets work/requirements-dev.txt work/compose.yaml
      work/Caddyfile work/gradle/wrapper/gradle-wrapper.properties work/shop.xcodeproj/project.pbxproj work/plugins.sbt
      work/azure-pipelines.yml work/nodemon.json work/uv.toml work/pip.conf work/gunicorn.conf.py`;
    const open = `work/a.txt work/sample.env work/environment.js work/keys.js work/block.json work/tokens.json work/token.js work/password-policy.docx work/profile.md work/build/a.js work/.gitignore work/.env.example work/notes.json work/index.html work/vite.config.js work/lib/a.js linked/a`;
    const guards = (kind: string, names: string) =>
      names.split(/\s+/).map((name) => [name, verdict(kind, { path: at(name) }).protected]);
    const all = (names: string, guard?: string) => names.split(/\s+/).map((name) => [name, guard]);

    for (const kind of ['read_file', 'edit_file', 'open_path'])
      expect(guards(kind, logins)).toEqual(all(logins, 'logins'));
    for (const name of ['credentials (1).csv', 'id_rsa copy', '.env - Kopie', 'Passwords copy 2.docx'])
      expect(verdict('read_file', { path: at(`work/${name}`) }).protected, name).toBe('logins');
    expect(guards('read_file', settings)).toEqual(all(settings, 'logins'));
    expect(guards('write_file', settings)).toEqual(all(settings, 'commands'));
    expect(guards('write_file', commands)).toEqual(all(commands, 'commands'));
    expect(guards('read_file', commands)).toEqual(all(commands));
    expect(guards('write_file', open)).toEqual(all(open));
    expect(guards('list_dir', '.config work/.git')).toEqual(all('.config work/.git'));
  });

  test('a command that is always allowed by its beginning still asks before it shows logins', () => {
    const cwd = computer.folder('work');
    for (const name of ['.env', 'prod.env', 'a.js', 'notes.txt']) computer.file(`work/${name}`);
    computer.file('.netrc');
    computer.file('work/docs/.env');
    computer.file('away/.env');
    computer.link('work/link', computer.folder('away/inner'));
    const asked = (command: string) => decision('run_command', { command, cwd }) === 'ask';
    for (const program of ['cat', 'grep', 'ls', 'echo', 'ps', 'jq', 'git show'])
      addRule({ effect: 'allow', kind: 'run_command', pattern: `${program}*` });
    const shown = `cat .env|cat ./prod.env|cat .e*|cat *|cat "$HOME/.netrc"|cat ~dana/.netrc|cat /proc/self/environ|cat /proc/$$/environ|grep -rh a --include=.env .
      |git show HEAD:.env|echo $GITHUB_TOKEN|ps auxe|ps xSe|jq -n env|jq -nrf a.jq
      |cat link/../.env`;
    const open = `cat notes.txt a.js|grep -rn "process.env" a.js|ls -la .env|echo $HOME|ps aux|jq .name a.json|git show HEAD:a.js|cat docs/*`;
    expect(shown.split(/\n? *\|/).filter((command) => !asked(command))).toEqual([]);
    expect(open.split('|').filter(asked)).toEqual([]);

    addRule({ effect: 'allow', kind: 'run_command', pattern: 'cat .env', whole: true });
    expect(asked('cat .env')).toBe(false); // the owner has allowed exactly this line
    const offered = (command: string) => rememberOptions(request('run_command', { command, cwd })).length;
    expect([offered('cat a.js'), offered('cat .env')]).toEqual([2, 1]);
  });

  test('settings that the owner opened by hand are open, but for the names that mean the same everywhere', () => {
    setMode('accept_edits');
    const place = [computer.folder('.dotfiles'), computer.file('work/.env')];
    const kindOf = (kind: string, name: string) =>
      verdict(kind, { path: at(name), place }).protected ?? 'open';
    expect(kindOf('write_file', '.dotfiles/notes.txt')).toBe('open');
    expect(kindOf('write_file', '.dotfiles/.bashrc')).toBe('commands');
    expect(kindOf('read_file', '.dotfiles/.netrc')).toBe('logins');
    expect(kindOf('read_file', 'work/.env')).toBe('open');
    expect(kindOf('write_file', 'work/.env')).toBe('logins');
  });

  test('an MCP server that the owner doesn’t know asks, also for its list of tools and whatever the rules say', () => {
    allowEverything();
    const listing = { target: 'books:', new_start: 'a1' };
    expect(decision('mcp_call', listing)).toBe('ask');
    confirmStart('a1');
    expect(loadPolicy().known_starts).toEqual(['a1']);
  });
});

test('what each mode lets through', () => {
  addWorkFolders();
  setConfine(false);
  // the decisions expected in the modes ask, accept_edits, bypass and read_only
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

test('"Accept edits" stops at documents where a folder holds the home or several projects', () => {
  setMode('accept_edits');
  setConfine(false);
  computer.file('clients/mill/deep/shop/package.json');
  computer.file('clients/bakery/.git/config');
  computer.folder('letters/old');
  const kindOf = (folder: string, names: string) => {
    const place = [at(folder)];
    return names.split(' ').map((name) => decision('write_file', { path: at(name), place }));
  };
  const documents = 'letter.docx clients/prices.csv clients/bakery/notes.md';
  const others = 'tidy.sh notes clients/all.js clients/bakery/src/app.js clients/mill/deep/shop/a.js';
  for (const folder of ['.', '..']) {
    expect(kindOf(folder, documents)).toEqual(['allow', 'allow', 'allow']);
    expect(kindOf(folder, others)).toEqual(['ask', 'ask', 'ask', 'ask', 'ask']);
  }
  expect(kindOf('clients', 'clients/prices.csv clients/bakery/src/app.js clients/new/a.py')).toEqual([
    'allow',
    'ask',
    'ask',
  ]);
  expect(kindOf('clients/bakery/src', 'clients/bakery/src/app.js')).toEqual(['allow']);
  expect(kindOf('clients/bakery', 'clients/bakery/src/app.js')).toEqual(['allow']);
  expect(kindOf('letters', 'letters/index.html letters/old/sum.py')).toEqual(['allow', 'allow']);
  addFolder(at('clients/bakery'), { access: 'write' });
  expect(kindOf('.', 'clients/bakery/src/app.js tidy.sh')).toEqual(['allow', 'ask']);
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
