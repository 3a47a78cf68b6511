import { expect, onTestFinished, test, vi } from 'vitest';
import type { Decision, PolicyRequest } from '../shared/records/permission.ts';
import { PATH_KINDS } from './kind-groups.ts';
import { matchesRule } from './rule-matching.ts';
import { makeComputer } from './test-computer.ts';

type Fields = Partial<PolicyRequest>;

const covers = (kind: string, pattern: string, fields: Fields, effect: Decision = 'allow') =>
  matchesRule(
    { id: '', created_at: '', agent_id: '*', effect, kind, pattern },
    { kind, agent_id: 'maya', ...fields },
  );

test.each<[string, string, Fields, boolean]>([
  ['run_command', 'cargo test*', { command: ' cargo test -- a/b\n' }, true],
  ['run_command', 'cargo test*', { command: 'echo cargo test' }, false],
  ['run_command', 'make && make test', { command: 'make && make test' }, true],
  ['write_file', '/work', { kind: 'edit_file', path: '/work/a/b' }, true],
  ['edit_file', '/work', { kind: 'write_file', path: '/work/a/b' }, false],
  ['read_file', '\\work\\', { path: '/work/a' }, true],
  ['read_file', '/work', { path: '/workshop/a' }, false],
  ['read_file', '/', { path: '/work/a' }, true],
  ['read_file', '/work/*/', { path: '/work/a' }, true],
  ['read_file', '/work/*', { path: '/work/a/b' }, false],
  ['read_file', '/work/**', { path: '/work/a/b' }, true],
  ['read_file', '/work/**', { path: '/work/../b' }, false],
  ['download_file', 'https://a.example/*', { path: '/work/a', url: 'https://a.example/a' }, false],
  ['view_page', 'http://localhost/*', { url: 'http://localhost/a' }, false],
  ['mcp_call', 'files:*', { target: 'files:read' }, true],
  ['mcp_call', 'files:*', { target: 'Files:read' }, false],
  ['mcp_call', 'files:*', { target: 'files2:read' }, false],
  ['control_session', 'browser', { session_mode: 'browser' }, true],
  ['control_session', '*', { session_mode: 'computer' }, false],
  ['screenshot', '*', {}, false],
])('%s(%s) and %j: %s', (kind, pattern, fields, covered) => {
  expect(covers(kind, pattern, fields)).toBe(covered);
});

test.each<[pattern: string, command: string, allowed: boolean, denied: boolean]>([
  ['ls*', 'ls', true, true],
  ['ls*', 'ls -a', true, true],
  ['ls*', 'ls\t-a', true, true],
  ['ls*', 'lsof', false, true],
  ['ls**', 'lsof', false, true],
  ['ls*', 'ls/../evil', false, true],
  ['ls*', "ls''of", false, true],
  ['ls*', 'ls\\ x', false, true],
  ['ls*', 'ls\u00a0x', false, true],
  ['ls*', 'ls=1 cp a b', false, true],
  ['./make.sh*', '\u00a0./make.sh', false, true],
  ['./make.sh*', './Make.sh', process.platform === 'win32', true],
  ['g++*', 'g++-evil', false, true],
  ['cat /work/*', 'cat /work/a', true, true],
  ['*', 'PATH+=:. ls', false, true],
  ['* test', 'A=1 make test', false, true],
  ['CI=1 make*', 'CI=1 make all', true, true],
  ['git push*', 'A=1 git  push', false, true],
  ['git push*', 'cd a && git push', false, true],
  ['git push*', 'echo git push', false, false],
  ['CI=1*', 'CI=1 cp a b', false, true],
  ['make && make test*', 'make && make test; cp a b', false, true],
  ['ls*', 'ls ${HOME} $HOME', true, true],
  ['ls*', "ls ${a:=$'b[\\x24(id)]'} ${PWD:a}", false, true],
  ['ls*', 'ls $[a]', false, true],
  ['git push*', `"git" pu''sh`, false, true],
  ['git push*', '\\git \\\npush', false, true],
  ['git push*', '(/usr/bin/git push)', false, true],
  ['git push*', 'git -C . push', false, true],
  ['git push*', 'if true; then env A=1 /usr/bin/git push; fi', false, true],
  ['git push*', "sh -c 'git push'", false, true],
  ['git push*', 'find . -exec git push {} +', false, true],
  ['git push*', '>/dev/null git push', false, true],
  ['git push*', `: # '\ngit push`, false, true],
  ['git push*', 'x=$(:)#; git push', false, true],
  ['git push*', 'bash <<< "git push"', false, true],
  ['git push*', 'f(){ git push; }; f', false, true],
  ['git push*', 'case a in(a)git push;; esac', false, true],
  ['git push*', `: $'\\''; git $'\\x70ush' #'`, false, true],
  ['git push*', `bash -c $'cd a\\ngit push'`, false, true],
  ['git push*', 'eval "git \\\\\n\\"\\"push"', false, true],
  ['git push*', 'coproc git push', false, true],
  ['git push*', 'git${IFS}push', false, true],
  ['git push*', 'x="$(git -C "a b" push)"', false, true],
  ['git push*', `: # '\ngit -C 'a b' push`, false, true],
  ['git push*', ': #\\\ngit push', false, true],
  ['git push*', 'echo git push | sh', false, true],
  ['git push*', 'bash <(echo git push)', false, true],
  ['git push*', 'sh -s < <(echo git push)', false, true],
  ['git push*', 'sh -c "$(echo git push)"', false, true],
  ['git push*', 'eval `echo git push`', false, true],
  ['git push*', './deploy.sh "$(echo git push)"', false, false],
  ['git push*', 'grep -r "git push" notes 2>/dev/null | head; echo "git push"', false, false],
  ['git push*', 'echo "git push" | sudo bash', false, true],
  ['git push*', 'echo "git push" > run.sh', false, true],
  ['git push*', 'echo "$(git push)"', false, true],
  ['git push*', 'git submodule foreach git push', false, true],
  ['cat*', `$'\\x63at' a`, false, true],
  ['git push*', 'git commit -m push', false, false],
  ['git push*', `bash -lc "git commit -m 'Explain git push'"`, false, false],
  ['git push*', 'git commit -m "No shell (bash) before git push"', false, false],
  ['git push*', 'zsh -c "noglob git push"', false, true],
  ['git push*', 'git push -u origin main', true, true],
  ['git push*', `git push '--rece=cp a b' .`, false, true],
  ['git rebase*', 'git rebase -ix "cp a b" main', false, true],
  ['git log*', 'git log --oneline -5 -- src', true, true],
  ['git log*', 'git log --output=.git/config', false, true],
  ['git log*', 'git log -p "--out"put .git/config', false, true],
  ['rg*', 'rg -in -g "*.js" --max-count=2 price src', true, true],
  ['rg*', 'rg --pre sh price', false, true],
  ['rg*', 'rg price *', false, true],
  ['rg*', 'rg -e$PS4--pre=sh price', false, true],
  ['git log*', 'git log --format=a$PS4--output=.git/config', false, true],
  ['rg*', 'rg price {--pre=sh,a}', false, true],
  ['sort*', 'sort -ro .bashrc a', false, true],
  ['find*', 'find .$IFS-delete', false, true],
  ['find*', `find . -name 'a$b' -o -name "it's $HOME"`, true, true],
  ['find*', 'find . -size +10M -mtime -7', true, true],
  ['find*', 'find . a$PS4-delete', false, true],
  ['tree*', 'tree -I node_modules', true, true],
  ['tree*', 'tree -Io a .bashrc', false, true],
  ['scp*', 'scp a b:c', true, true],
  ['scp*', "scp -o 'ProxyCommand sh a' b:c .", false, true],
  ['gcc*', 'gcc a.c', true, true],
  ['gcc*', 'gcc -wrapper sh,notes.txt a.c', false, true],
  ['gcc*', 'gcc @notes.txt', false, true],
  ['make build*', 'make build -j4', true, true],
  ['make build*', 'make build -f notes.txt', false, true],
  ['make build*', 'make build SHELL=./notes.txt', false, true],
  ['make -f Makefile build*', 'make -f Makefile build -f notes.txt', false, true],
  ['git commit*', 'git commit -am "Prices: a = b"', true, true],
  ['npm test*', 'npm test cart --script-shell=./notes.txt', false, true],
  ['awk*', "awk '{ print $1 }' list.csv", true, true],
  ['awk*', `awk 'BEGIN { system("sh a") }'`, false, true],
  ['sed*', 'sed 5,9d notes.txt', true, true],
  ['sed*', "sed 's/a/b/g' notes.txt", true, true],
  ['sed*', "sed '1e sh a' notes.txt", false, true],
  ['sed*', "sed 's/a/sh b/e' notes.txt", false, true],
  ['tar*', 'tar xzf shop.tar.gz', true, true],
  ['tar*', 'tar cfI shop.tar ./notes.txt src', false, true],
  ['sqlite3*', 'sqlite3 shop.db "select 1"', true, true],
  ['sqlite3*', 'sqlite3 shop.db ".shell sh a"', false, true],
])('%s and %j: allowed %s, denied %s', (pattern, command, ...expected) => {
  const effects = ['allow', 'deny'] as const;
  expect(effects.map((effect) => covers('run_command', pattern, { command }, effect))).toEqual(expected);
});

test('on Windows an allowed beginning signs the owner in to no other computer', () => {
  vi.stubGlobal('process', { ...process, platform: 'win32' });
  onTestFinished(() => void vi.unstubAllGlobals());
  const allowed = (command: string) => covers('run_command', 'cat*', { command });
  expect(['cat notes.txt', 'cat //evil.example/a/b'].map(allowed)).toEqual([true, false]);
});

test('what closes is not escaped by another name of the folder or the site', () => {
  const computer = makeComputer();
  const path = computer.file('papers/a.key');
  const pattern = `${computer.link('shortcut', computer.at('papers'))}/*.key`;
  expect(covers('read_file', pattern, { path }, 'deny')).toBe(true);
  expect(covers('open_url', 'https://a.example/*', { url: 'https://a.example./x' }, 'deny')).toBe(true);
});

test('what denies or asks for reading or writing covers its whole group; what allows does not widen', () => {
  const path = '/work/a';
  const requests: Record<string, Fields> = {
    ...Object.fromEntries([...PATH_KINDS].map((kind) => [kind, { kind, path }])),
    reading_job: { kind: 'agent_run', access: 'read', cwd: '/other', dirs: [path] },
    writing_job: { kind: 'agent_run', access: 'edit', cwd: path },
  };
  const covered = (effect: Decision, kind: string, pattern = '/work') =>
    Object.keys(requests)
      .filter((name) => covers(kind, pattern, requests[name]!, effect))
      .join(' ');
  const reading =
    'read_file read_document edit_file search_text view_page video_probe reading_job writing_job';
  const writing = 'write_file download_file edit_file video_render writing_job';
  for (const effect of ['deny', 'ask'] as const) {
    for (const kind of ['read_file', 'read_document']) expect(covered(effect, kind)).toBe(reading);
    for (const kind of ['write_file', 'edit_file', 'download_file'])
      expect(covered(effect, kind)).toBe(writing);
    expect(covered(effect, 'read_file', '')).toBe(reading);
    expect(covered(effect, 'read_file', '/elsewhere')).toBe('');
    expect(covered(effect, 'view_page', '')).toBe('view_page');
    expect(covered(effect, 'list_dir')).toBe('list_dir find_files search_text');
  }
  expect(covered('allow', 'read_file')).toBe('read_file search_text view_page');
  expect(covered('allow', 'write_file')).toBe('write_file edit_file');
});

test.each(['& x', '&& x', '| x', '; x', '`x`', '$(x)', '> x', '< x', '\nx', '\rx'])(
  'a command followed by %j escapes an allow rule, but no other',
  (chained) => {
    const command = `cargo test ${chained}`;
    const effects = ['allow', 'ask', 'deny'] as const;
    expect(effects.map((effect) => covers('run_command', 'cargo test*', { command }, effect))).toEqual([
      false,
      true,
      true,
    ]);
  },
);

test.each([
  ['https://a.example/x/y?z', true],
  ['https://a.example', true],
  ['https://me@A.example:443/x', true],
  ['https://a.example.evil.example/', false],
  ['https://a.example@evil.example/', false],
  ['https://evil.example/https://a.example/', false],
  ['https://a.example:8443/', false],
  ['http://a.example/', false],
])('%s belongs to the site: %s', (url, covered) => {
  expect(covers('open_url', 'https://a.example/*', { url })).toBe(covered);
});
