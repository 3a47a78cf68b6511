import { afterEach, expect, test, vi } from 'vitest';
import type { ScreenContext } from '../../host/index.ts';
import type { MeetingTurn } from '../routes.ts';
import { readOwnersLine, togglePick, type MeetingPick } from './picks.ts';
import { openMeeting } from './session.ts';

const said: string[] = [];
vi.mock('./speaker.ts', () => ({
  openSpeaker: () => ({ say: async (text: string) => void said.push(text), hush() {} }),
}));
afterEach(() => void said.splice(0));

const agent = (name: string) => ({ id: name.toLowerCase(), name, role: '' });
const [ben, iris] = [agent('Ben'), agent('Iris')];
const refused = Object.assign(new Error('The director is away'), { status: 422 });

function open(nextTurn: (turn: MeetingTurn) => Promise<{ agent: string; name: string; text: string }>) {
  const waits: (() => void)[] = [];
  const ctx = {
    signal: { aborted: false },
    pause: () => new Promise<void>((end) => void waits.push(end)),
  } as unknown as ScreenContext;
  const calls = { nextTurn: vi.fn(nextTurn), tellAgent: () => Promise.reject(refused) };
  const meeting = openMeeting(
    ctx,
    calls,
    () => ({ enabled: true, voices: [], max_agents: 2 }),
    () => {},
  );
  /** Lets waiting promises and timers run. */
  async function pass() {
    await new Promise((resolve) => setTimeout(resolve));
    waits.splice(0).forEach((run) => run());
    await new Promise((resolve) => setTimeout(resolve));
  }
  return { ...meeting, calls, pass };
}

test('a meeting pauses after three failures in a row, says why, and keeps what the owner asked for', async () => {
  const meeting = open(() => Promise.reject(refused));
  meeting.toggle(ben);
  meeting.start();
  expect([meeting.isRunning(), meeting.error()]).toEqual([false, 'Choose at least 2 agents.']);
  meeting.toggle(iris);
  meeting.toggle(agent('Clara'));
  expect([meeting.picked().length, meeting.error()]).toEqual([2, 'A meeting has room for 2 agents.']);
  meeting.start();
  meeting.ownerSaid('Iris, what about Sunday?');
  for (let turn = 0; turn < 12; turn++) await meeting.pass();
  expect(meeting.isPaused()).toBe(true);
  expect(meeting.error()).toBe('The meeting is paused. The director is away');
  const { calls } = meeting.calls.nextTurn.mock;
  expect(calls).toHaveLength(3);
  expect(calls[2]![0]).toMatchObject({ directive: 'Iris, what about Sunday?', directed_agent_id: 'iris' });
});

test('a meeting started anew has one loop, and a refused task is told with its reason', async () => {
  let turns = 0;
  const meeting = open(async () => ({ agent: 'ben', name: '', text: `Line ${++turns}` }));
  meeting.toggle(ben);
  meeting.toggle(iris);
  meeting.start();
  await meeting.pass();
  meeting.end();
  meeting.start();
  for (let round = 0; round < 3; round++) await meeting.pass();
  expect(new Set(said).size).toBe(said.length);
  expect(turns).toBeLessThanOrEqual(8);
  meeting.end();
  await meeting.sendOff('iris', 'Find flour');
  expect(meeting.error()).toBe('Iris couldn’t do “Find flour”. The director is away');
  expect(meeting.lines().every(({ kind }) => kind === 'agent')).toBe(true);
});

test('voices are shared out one by one, and again from the start', () => {
  const names = ['Ben', 'Iris', 'Clara'];
  const picked = names.reduce<MeetingPick[]>((all, name) => togglePick(all, agent(name), ['a', 'b']), []);
  expect(picked.map(({ voice }) => voice)).toEqual(['a', 'b', 'a']);
  expect(togglePick(picked, ben, ['a', 'b']).map(({ name }) => name)).toEqual(['Iris', 'Clara']);
  const lines: [string, string | undefined, boolean][] = [
    ['Iris, please find the price', 'Iris', true],
    ['Iris, I agree', 'Iris', false],
    ['Find the price', undefined, false],
  ];
  for (const [line, name, isTask] of lines) {
    const read = readOwnersLine(line, picked);
    expect([read.named?.name, read.isTask], line).toEqual([name, isTask]);
  }
});
