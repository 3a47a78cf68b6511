import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { beforeEach, expect, test } from 'vitest';
import { workFolderFor } from './confinement.ts';
import { decide } from './decision.ts';
import { addFolder, addRule, endBypass, setConfine, setMode } from './policy-changes.ts';
import { beginAnew, effectiveMode, loadPolicy, policyView, publicView } from './policy-file.ts';
import { makeComputer, type TestComputer } from './test-computer.ts';

let computer: TestComputer;
beforeEach(() => void (computer = makeComputer()));

const store = (policy: unknown) => computer.file('profile/permissions.json', JSON.stringify(policy));
const inHours = (hours: number) => Date.now() + hours * 3_600_000;

test('a new profile asks and is confined', () => {
  const blank = { mode: 'ask', effective_mode: 'ask', confine: true, folders: [], rules: [] };
  expect(policyView()).toMatchObject(blank);
  expect(publicView().confined_to_work_folders).toBe(false);
});

test.each(['{"mode": "read_only",}', '', '[]', 'null'])(
  'the broken file %j refuses all until the owner begins anew',
  (text) => {
    const file = computer.file('profile/permissions.json', text);
    const decision = () => decide({ kind: 'screenshot', agent_id: 'maya' }).decision;
    expect(decision()).toBe('deny');
    expect(() => policyView()).toThrow('damaged');
    expect(() => setMode('bypass')).toThrow('damaged');
    expect(readFileSync(file, 'utf8')).toBe(text);

    beginAnew();
    expect(decision()).toBe('ask');
    expect(policyView().confine).toBe(true);
    const kept = readdirSync(computer.at('profile')).filter((name) => name.includes('.broken-'));
    expect(kept.map((name) => readFileSync(computer.at(`profile/${name}`), 'utf8'))).toEqual([text]);

    addRule({ effect: 'deny', kind: 'screenshot' });
    beginAnew();
    expect(decision()).toBe('deny');
  },
);

test('what makes no sense in the file is dropped, what is only unknown survives a change', () => {
  const file = store({
    mode: 'auto',
    confine: 'yes',
    folders: [null, { access: 'write' }, { path: '/a', access: 'all' }],
    rules: [{ effect: 'allow' }, { effect: 'deny', kind: '*', pattern: 7 }],
    agents: { maya: null },
    later: 1,
  });
  expect(loadPolicy()).toMatchObject({
    mode: 'ask',
    confine: false,
    folders: [{ path: '/a', access: 'read', agent_id: '*' }],
    rules: [{ effect: 'deny', pattern: '7', agent_id: '*' }],
  });
  expect(effectiveMode(loadPolicy(), 'maya')).toBe('ask');
  setConfine(true);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ confine: true, later: 1 });
});

test('a bypass for some hours falls back to the mode before it; an agent’s own never ends', () => {
  setMode('accept_edits');
  setMode('bypass', { agentId: 'maya' });
  setMode('bypass', { hours: 5 });
  const { bypass_until } = setMode('bypass', { hours: 1 });
  expect(publicView()).toMatchObject({ mode: 'bypass', bypass_until });
  expect(publicView(inHours(2))).toMatchObject({ mode: 'accept_edits', bypass_until: 0 });
  expect(policyView(inHours(2))).toMatchObject({ mode: 'bypass', effective_mode: 'accept_edits' });
  expect(effectiveMode(loadPolicy(), 'maya', inHours(2))).toBe('bypass');
  setMode('bypass');
  expect(publicView(inHours(9000)).mode).toBe('bypass');
});

test('a bypass also ends by the time that the computer has run, whatever the platform’s clock says', () => {
  const [running, until] = [uptime(), inHours(721)];
  const kept = { mode: 'bypass', previous_mode: 'accept_edits', bypass_until: until };
  const modeWith = (bypass_uptime: unknown) => {
    store({ ...kept, bypass_uptime });
    return policyView().effective_mode;
  };
  expect(modeWith([0, running - 1])).toBe('accept_edits');
  expect(modeWith([running + 600, running + 4200])).toBe('accept_edits'); // computer restarted since the bypass began
  const startOfYesterday = Date.now() / 1000 - running - 86_400;
  // the computer was restarted since the bypass began, which the time that it has run doesn't show
  expect(modeWith([0, running + 60, startOfYesterday])).toBe('accept_edits');
  expect(modeWith([0, running + 60])).toBe('bypass');
  expect(policyView().bypass_until).toBeLessThanOrEqual(Date.now() + 61_000);

  const { bypass_uptime } = setMode('bypass', { hours: 1 });
  expect(bypass_uptime?.[1]).toBeCloseTo(running + 3600, -2);
  expect(modeWith(bypass_uptime)).toBe('bypass');
  expect(setMode('ask').bypass_uptime).toBeUndefined();
});

test('a bypass that has ended counts as ended everywhere', () => {
  store({ mode: 'bypass', previous_mode: 'bypass', bypass_until: 1 });
  expect(publicView().mode).toBe('ask');
  store({ mode: 'bypass', previous_mode: 'read_only', bypass_until: 1 });
  endBypass();
  expect(publicView().mode).toBe('read_only');
  expect(setMode('bypass', { agentId: 'maya' }).agents).toEqual({ maya: { mode: 'bypass' } });
  expect(setMode('read_only', { agentId: 'maya' }).agents).toEqual({});
});

test('a folder is kept once for each agent, by its real path, and adding never narrows it', () => {
  const work = computer.folder('work');
  addFolder(computer.link('shortcut', work));
  addFolder(work, { access: 'write' });
  addFolder(`${work}/`);
  addFolder(work, { agentId: 'maya' });
  expect(publicView()).toMatchObject({
    confined_to_work_folders: true,
    work_folders: [
      { path: work, access: 'write', agent_id: '*' },
      { path: work, access: 'read', agent_id: 'maya' },
    ],
  });
  const picked = computer.folder('work/picked');
  expect(workFolderFor(computer.at('shortcut/picked/a'), [picked])).toBe(picked);
  expect(workFolderFor(computer.at('shortcut/a'), [picked])).toBe(work);
  expect(workFolderFor(computer.at('a'), [picked])).toBe('');
});

test('a rule is kept once', () => {
  addRule({ effect: 'deny', kind: 'screenshot' });
  expect(addRule({ effect: 'deny', kind: 'screenshot', pattern: '', agent_id: '*' }).rules).toHaveLength(1);
  expect(addRule({ effect: 'deny', kind: 'screenshot', agent_id: 'maya' }).rules).toHaveLength(2);
});

test('a refused change says why and writes nothing', () => {
  const closed = 'this location is protected and cannot be a work folder';
  expect(() => setMode('auto')).toThrow('unknown mode: auto');
  expect(() => addRule({ effect: 'allow' })).toThrow('a rule needs an effect and a kind');
  expect(() => addFolder(computer.file('a.txt'))).toThrow('not a folder');
  expect(() => addFolder('')).toThrow('not a folder');
  expect(() => addFolder(computer.folder('profile/cache'))).toThrow(closed);
  expect(() => addFolder(computer.link('keys', computer.folder('.ssh')))).toThrow(closed);
  expect(existsSync(computer.at('profile/permissions.json'))).toBe(false);
});
