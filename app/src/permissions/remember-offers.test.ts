import { beforeEach, expect, test } from 'vitest';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { decide } from './decision.ts';
import { addFolder, allowForHours, setMode } from './policy-changes.ts';
import { publicView } from './policy-file.ts';
import { refuseForGood, remember, rememberOptions } from './remember-offers.ts';
import { makeComputer, type TestComputer } from './test-computer.ts';

let computer: TestComputer;
beforeEach(() => void (computer = makeComputer()));

type Fields = Partial<PolicyRequest>;
const request = (kind: string, fields: Fields = {}): PolicyRequest => ({ kind, agent_id: 'maya', ...fields });
const offered = (kind: string, fields: Fields) =>
  rememberOptions(request(kind, fields)).map((offer) =>
    offer.type === 'folder' ? `${offer.access} ${offer.folder}` : `${offer.id} ${offer.rule.pattern}`,
  );

test.each<[string, Fields, string[]]>([
  ['run_command', { command: 'ls *.txt' }, ['command ls *.txt', 'beginning ls*']],
  [
    'run_command',
    { command: '/usr/bin/git  --no-pager status -s' },
    ['command /usr/bin/git  --no-pager status -s', 'beginning /usr/bin/git --no-pager status*'],
  ],
  ['run_command', { command: 'cargo test & del x' }, ['command cargo test & del x']],
  ['run_command', { command: ' ' }, []],
  ['agent_run', { target: 'writer:edit' }, ['agent writer:edit']],
  ['agent_run', { target: '*:full' }, []],
  ['mcp_call', { target: 'files:read' }, ['tool files:read', 'server files:*']],
  ['mcp_call', { target: '*:read' }, []],
  ['open_url', { url: 'https://me@a.example:8443/x?y' }, ['site https://a.example:8443/*']],
  ['open_url', { url: 'https://*.example/' }, []],
  ['open_url', { url: 'file:///work' }, []],
  ['open_url', { url: 'a.example' }, []],
  ['view_page', { url: 'http://localhost/' }, ['local_pages ']],
  ['view_page', { path: '/work/a.html' }, ['read /work']],
  ['download_file', { path: '/work/a', url: 'https://a.example/a' }, ['write /work']],
  ['list_dir', { path: '/work/a' }, ['read /work/a']],
  ['list_dir', { path: '/work/*' }, []],
  ['list_dir', { path: '/etc' }, []],
  ['read_file', { path: '/a.txt' }, ['read /']],
])('%s %j offers %j', (kind, fields, offers) => {
  expect(offered(kind, fields)).toEqual(offers);
});

test('no card offers a beginning after which anything could be started or written, but it can be refused', () => {
  const lines =
    `node, sh, env ls, /usr/bin/env ls, e''nv ls, e\\nv ls, $NOTHING ls, git $NOTHING status, ! ls, sh -c ls,
    bash +x a.sh, xargs ls, timeout 5 ls, find . -exec ls, awk 1 a, python -c 1, python -m, node -e 1, git -C a status,
    git config -l, npm exec a, docker run a, CI=1 env ls, CMD.exe /c dir, CI=1 ls, l''s, ./ls, ls | sh, ls > a, (ls), npm test,
    make build, gcc a.c, scp a b, git commit, git branch a, git log --output=a, rg --pre sh a, rg a *, uniq a b`.split(
      /,\s+/,
    );
  expect(lines.map((command) => offered('run_command', { command }))).toEqual(
    lines.map((command) => [`command ${command}`]),
  );
  expect(refuseForGood(request('run_command', { command: 'find . -name a' })).pattern).toBe('find*');
});

test('a grant holds for the agent that asked, at the place it was shown', () => {
  const path = computer.link('shortcut', computer.file('papers/a.txt'));
  expect(offered('read_file', { path })).toEqual([`read ${computer.at('papers')}`]);
  for (const asked of [request('read_file', { path }), request('open_url', { url: 'https://a.example' })]) {
    for (const offer of rememberOptions(asked)) remember(offer, asked);
    expect(decide(asked).decision).toBe('allow');
    expect(decide({ ...asked, agent_id: 'ruth' }).decision).toBe('ask');
  }
});

test('an answer that allows takes nothing away', () => {
  const reading = request('read_file', { path: computer.file('papers/a.txt') });
  for (const offer of rememberOptions(reading)) remember(offer, reading);
  const others = [
    request('read_file', { path: computer.at('b') }),
    request('write_file', { path: reading.path }),
  ];
  expect(others.map((other) => decide(other).decision)).toEqual(['ask', 'ask']);
  expect(publicView().confined_to_work_folders).toBe(false);

  addFolder(computer.at('papers'), { agentId: 'maya' });
  expect(others.map((other) => decide(other).decision)).toEqual(['deny', 'deny']);

  setMode('bypass', { hours: 8 });
  const { bypass_until } = publicView();
  allowForHours(1);
  expect(publicView()).toMatchObject({ mode: 'bypass', bypass_until });
});

test('a command is allowed for good as it was read and where it ran, and a beginning only for what reads', () => {
  const cwd = computer.folder('shop');
  const decision = (command: string, where = cwd) =>
    decide(request('run_command', { command, cwd: where })).decision;
  const allow = (command: string) => {
    const asked = request('run_command', { command, cwd });
    remember(rememberOptions(asked).at(-1)!, asked);
  };
  ['npm test "*.js" | tail', 'git log -3', 'head a'].forEach(allow);
  expect(decision('npm test "*.js" | tail')).toBe('allow');
  expect(decision('npm test "a.js" | tail')).toBe('ask');
  expect(decision('npm test "*.js" | tail', computer.folder('other'))).toBe('ask');
  expect(['git log -p', 'git log --ext-diff', 'head -n 5 b'].map((line) => decision(line))).toEqual([
    'allow',
    'ask',
    'allow',
  ]);
  // the owner is asked about "git log" in another folder, since the repository's settings there may name a program
  expect([decision('git log -3', computer.at('other')), decision('head a', computer.at('other'))]).toEqual([
    'ask',
    'allow',
  ]);
});

test('another AI program is allowed for good in the folder on its card, and where the owner or this app chose one', () => {
  const [shop, papers] = [computer.folder('shop'), computer.folder('papers')];
  const job = (...chosen: string[]) =>
    request('agent_run', { target: 'writer:edit', cwd: chosen[0] ?? computer.at('new'), chosen });
  const decisions = (...jobs: PolicyRequest[]) => jobs.map((asked) => decide(asked).decision).join(' ');
  const allow = (asked: PolicyRequest) => remember(rememberOptions(asked)[0]!, asked);
  allow(job());
  expect(decisions(job(), job(shop))).toBe('allow ask');
  allow(job(shop));
  expect(decisions(job(shop), job(papers), job(shop, papers))).toBe('allow ask ask');
  expect(decisions({ ...job(papers), place: [papers] })).toBe('allow');
  expect(rememberOptions(job(shop, papers))).toEqual([]);
  expect(refuseForGood(job(shop, papers)).pattern).toBe('writer:edit');
});

test('allowing the pages of this computer for good opens no file', () => {
  const asked = request('view_page', { url: 'http://localhost:3000/' });
  for (const offer of rememberOptions(asked)) remember(offer, asked);
  expect(decide(request('view_page', { url: 'http://localhost:4000/a' })).decision).toBe('allow');
  expect(decide(request('view_page', { path: computer.file('private/a.html') })).decision).toBe('ask');
});

test('a folder that became a link while the card was open is not granted', () => {
  const asked = request('write_file', { path: computer.at('new/a.txt') });
  const offers = rememberOptions(asked);
  computer.link('new', computer.folder('private'));
  expect(() => offers.forEach((offer) => remember(offer, asked))).toThrow('not a folder');
});

test('"never allow" refuses what would have been offered, and without an offer the whole kind', () => {
  const command = (command: string) => request('run_command', { command });
  refuseForGood(command('git push'));
  expect(decide(command('git push origin')).decision).toBe('deny');
  expect(decide(command('ls')).decision).toBe('ask');
  expect(refuseForGood(command('a && b'))).toEqual({ kind: 'run_command', pattern: '' });
  expect(decide(command('ls')).decision).toBe('deny');
  expect(decide({ ...command('ls'), agent_id: 'ruth' }).decision).toBe('ask');
  expect(refuseForGood(request('download_file', { path: '/work/a' }))).toEqual({
    kind: 'write_file',
    pattern: '/work',
  });
});
