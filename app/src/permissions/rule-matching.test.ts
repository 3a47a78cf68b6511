import { expect, test } from 'vitest';
import type { Decision, PolicyRequest } from '../shared/records/permission.ts';
import { matchesRule } from './rule-matching.ts';

type Fields = Partial<PolicyRequest>;

const covers = (kind: string, pattern: string, fields: Fields, effect: Decision = 'allow') =>
  matchesRule(
    { id: '', created_at: '', agent_id: '*', effect, kind, pattern },
    { kind, agent_id: 'maya', ...fields },
  );

test.each<[string, string, Fields, boolean]>([
  ['run_command', 'cargo test*', { command: ' Cargo test -- a/b\n' }, true],
  ['run_command', 'cargo test*', { command: 'echo cargo test' }, false],
  ['run_command', 'make && make test', { command: 'make && make test' }, true],
  ['write_file', '/work', { kind: 'edit_file', path: '/work/a/b' }, true],
  ['edit_file', '/work', { kind: 'write_file', path: '/work/a/b' }, false],
  ['read_file', '\\Work\\', { path: '/work/a' }, true],
  ['read_file', '/work', { path: '/workshop/a' }, false],
  ['read_file', '/', { path: '/work/a' }, true],
  ['read_file', '/work/*/', { path: '/work/a' }, true],
  ['read_file', '/work/*', { path: '/work/a/b' }, false],
  ['read_file', '/work/**', { path: '/work/a/b' }, true],
  ['read_file', '/work/**', { path: '/work/../b' }, false],
  ['download_file', 'https://a.example/*', { path: '/work/a', url: 'https://a.example/a' }, false],
  ['view_page', 'http://localhost/*', { url: 'http://localhost/a' }, false],
  ['mcp_call', 'files:*', { target: 'Files:read' }, true],
  ['mcp_call', 'files:*', { target: 'files2:read' }, false],
  ['control_session', 'browser', { session_mode: 'browser' }, true],
  ['control_session', '*', { session_mode: 'computer' }, false],
  ['screenshot', '*', {}, false],
])('%s(%s) and %j: %s', (kind, pattern, fields, covered) => {
  expect(covers(kind, pattern, fields)).toBe(covered);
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
