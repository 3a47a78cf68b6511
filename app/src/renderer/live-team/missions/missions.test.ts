import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ingestAgents, ingestDels } from '../live-model/ingest.ts';
import { readEvent } from '../live-model/records.ts';
import { statusOf } from '../live-model/statuses.ts';
import { S } from '../live-model/store.ts';
import { finish, ingest, newMission, onMessages, syncMissionDels } from './missions.ts';
import { snippet } from './mission-tools.ts';
import { computePassive } from './passive.ts';
import { sendCommand } from './sending.ts';

/**
 * `answers` maps a part of a path to the platform's answer for such paths. `sent` has the messages that the platform
 * was sent.
 */
let answers: Record<string, (body: Record<string, unknown>) => unknown>;
let sent: Record<string, unknown>[];

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-03-01T12:00Z') });
  [answers, sent] = [{}, []];
  vi.stubGlobal('document', { hidden: false });
  vi.stubGlobal('location', { pathname: '/', search: '', hash: '', replace() {} });
  vi.stubGlobal('fetch', async (path: string, { body }: RequestInit) => {
    if (path.includes('session-token')) return Response.json({ token: 't' });
    const fields = body ? (JSON.parse(String(body)) as Record<string, unknown>) : {};
    if (path.endsWith('/start')) sent.push(fields);
    const end = Object.keys(answers).find((one) => path.includes(one));
    const answer = end ? await answers[end]!(fields) : {};
    return answer instanceof Response ? answer : Response.json(answer);
  });
  for (const map of [S.missions, S.lastMission, S.live, S.conv, S.convLook, S.passiveSeen]) map.clear();
  S.ready = true;
  ingestDels([]);
  ingestAgents([
    { id: 'lead', name: 'Lead' },
    { id: 'ben', name: 'Ben', manager_agent_id: 'lead' },
    { id: 'ben2', name: 'Ben' },
  ]);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const event = (event_type: string, metadata = {}, message = '') =>
  readEvent({ event_type, metadata, message, created_at: new Date().toISOString() });
const say = (content: string, more = {}) => ({
  ...{ id: content, role: 'assistant', content },
  ...{ created_at: new Date().toISOString(), ...more },
});
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('two quick messages go one after the other into one conversation, and the second joins the run', async () => {
  let isBusy = false;
  answers['/start'] = async () => {
    expect(isBusy).toBe(false);
    isBusy = true;
    await new Promise((resolve) => setTimeout(resolve, 300));
    isBusy = false;
    return { run_id: 'r1', conversation: { id: 'c1' }, followup: sent.length > 1 };
  };
  const both = Promise.all([sendCommand('lead', 'One', true), sendCommand('lead', 'Two', true)]);
  await pass(1000);
  expect(await both).toEqual([true, true]);
  expect(sent.map(({ message, conversation_id }) => [message, conversation_id])).toEqual([
    ['One', undefined],
    ['Two', 'c1'],
  ]);
  expect([...S.missions.values()].map(({ texts }) => texts)).toEqual([['One', 'Two']]);
});

test('two quick messages begin one new conversation', async () => {
  S.conv.set('lead', 'earlier');
  answers['/start'] = () => ({ run_id: `r${sent.length}`, conversation: { id: 'c1' } });
  const conversation = { id: '', isNew: true };
  for (const text of ['One', 'Two']) void sendCommand('lead', text, false, { conversation });
  await pass(100);
  expect(sent.map(({ conversation_id }) => conversation_id)).toEqual([undefined, 'c1']);
});

test.each([
  [() => Response.json({ detail: 'No credits' }, { status: 402 }), "Couldn't send: No credits"],
  [() => ({ accepted: false }), "Couldn't send: not accepted"],
  [() => Promise.reject(new TypeError('away')), 'No connection. Try again.'],
])('a refused command leaves no trace but its reason (%#)', async (answer, error) => {
  answers['/start'] = answer;
  const result = sendCommand('lead', 'One', false);
  await pass(100);
  expect(await result).toEqual({ error });
  expect([S.missions.size, statusOf('a:lead')]).toEqual([0, 'idle']);
});

test('a run that waits for its team ends with the answer that came after the last result', async () => {
  const mission = newMission('lead', 'Do it', 'live');
  const work = (id: string, more = {}) => ({ delegation_id: id, ...more });
  ingest(mission, [
    event('delegation_queued', work('d1', { execution_agent_id: 'ben' }), 'Count'),
    event('delegation_queued', work('d2', { execution_agent_id: 'lead' }), 'You are a focused sub-agent.'),
    event('run_pending'),
    event('delegation_started', work('d1')),
  ]);
  await pass(3000);
  expect([S.live.get('a:ben')!.ticker, S.live.get('a:lead')!.ticker]).toEqual(['On: Count', '0 of 2 done']);
  expect(mission.dels.get('d2')).toMatchObject({ key: 'e:d2', eph: true, goal: '' });

  onMessages(mission, [say('First thoughts')]);
  expect([mission.finished, mission.interim?.content]).toEqual([false, 'First thoughts']);
  ingestDels([
    { id: 'd1', status: 'completed' },
    { id: 'd2', status: 'failed' },
  ]);
  syncMissionDels();
  ingest(mission, [event('delegation_completed', work('d1'), '## **12** loaves')]);
  expect(S.live.get('a:ben')).toMatchObject({ status: 'done', ticker: 'Delivered: 12 loaves' });
  expect([mission.finished, S.live.get('e:d2')!.status]).toEqual([false, 'failed']);
  await pass(1000);
  onMessages(mission, [say('Still at it', { metadata: { not_completion: true } })]);
  expect(mission.finished).toBe(false);
  onMessages(mission, [say('All done')]);
  expect([mission.result?.state, mission.answer?.content]).toEqual(['completed', 'All done']);
  await pass(9000);
  expect([...mission.dels.values()].every(({ gone }) => gone)).toBe(true);
});

test('the fifth helper is followed once the others are done; a review reads the answer', async () => {
  const step = { id: 's', event_type: 'tool_started', metadata: { tool: 'web.search' } };
  answers['/start'] = () => ({ run_id: 'r', conversation: { id: 'c' } });
  answers['/runs/child5/'] = () => ({ events: [step] });
  answers['/events'] = () => ({ events: [] });
  void sendCommand('lead', 'Look around', false);
  await pass(100);
  const [mission] = S.missions.values();
  const work = (n: number) => ({
    delegation_id: `d${n}`,
    execution_agent_id: 'lead',
    child_run_id: `child${n}`,
  });
  ingest(mission!, [
    ...[1, 2, 3, 4, 5].map((n) => event('delegation_started', work(n))),
    ...[1, 2, 3, 4].map((n) => event('delegation_completed', work(n))),
  ]);
  await pass(5000);
  expect(S.live.get('e:d5')!.ticker).toBe('Searching the web');
  mission!.needMsgs = false;
  ingest(mission!, [event('delegation_review_queued', work(1))]);
  expect(mission!.needMsgs).toBe(true);
});

test('a run without a word for six minutes is left to itself, and the older of two commands keeps its card', async () => {
  answers['/start'] = () => ({ run_id: `r${sent.length}`, conversation: { id: 'c' } });
  answers['/events'] = () => ({ events: [] });
  void sendCommand('lead', 'Slow', false);
  await pass(100);
  const [first] = S.missions.values();
  const second = newMission('lead', 'Quick', 'demo');
  finish(second, 'failed');
  expect(S.live.get('a:lead')!.status).toBe('working');
  await pass(6 * 60_000 + 3000);
  expect(first!.result?.state).toBe('stale');
});

test('work begun elsewhere shows once, on the colleague of that name who reports to its parent, and fades', async () => {
  const row = (id: string, more = {}) => ({
    ...{ id, parent_agent_id: 'lead', delegate_name: 'Ben', status: 'running', goal: 'Bake' },
    ...{ created_at: new Date(Date.now() - 600_000).toISOString(), ...more },
  });
  const mission = newMission('lead', 'Do it', 'live');
  ingest(mission, [event('delegation_started', { delegation_id: 'own', execution_agent_id: 'ben' })]);
  const old = { created_at: new Date(Date.now() - 3 * 3600_000).toISOString() };
  ingestDels([row('own'), row('new'), row('old', old), row('self', { delegate_name: 'lead' })]);
  computePassive();
  expect(S.passive.mates.map(({ id, key }) => [id, key])).toEqual([['new', 'a:ben']]);
  expect(S.passive.eph.map(({ id, name }) => [id, name])).toEqual([['self', '']]);
  ingestDels([]);
  computePassive();
  expect(S.passiveLive.get('a:ben')).toEqual({ status: 'done', ticker: 'Delivered' });
  await pass(7001);
  computePassive();
  expect(S.passiveSeen.size).toBe(0);
});

test.each([
  ['###\n\n## 1. **Two** mills', 'Two mills'],
  ['- `bake` “soon”', 'bake "soon"'],
  ['', ''],
])('%j is told as %j', (message, line) => expect(snippet(message)).toBe(line));
