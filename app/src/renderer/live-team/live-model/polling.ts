// There is no stream from the platform: three polls keep the model fresh. Each is one timer that arms itself again after
// its read, at a pace that follows what the page is doing. A hidden page asks for nothing.
import { listeners } from '../../shared/listeners.ts';
import { DEMO, FIXTURE } from '../page/environment.ts';
import { HttpError, UNCHANGED } from '../page/platform-access.ts';
import { Live, type DataSource } from '../page/routes.ts';
import { connectionChanged } from './board.ts';
import { ingestAgents, ingestDels, ingestOps, noteWorking } from './ingest.ts';
import type { Mission, Timer } from './mission-records.ts';
import { S } from './store.ts';

export type Poll = 'ops' | 'dels' | 'agents';

let SRC: DataSource = Live;
export const source = () => SRC;
export const playFrom = (data: DataSource) => void (SRC = data);

/** A list has been read and taken into the store. */
export const listRead = listeners<Poll>();

export const ingest: Record<Poll, (data: unknown) => void> = {
  agents: ingestAgents,
  ops: ingestOps,
  dels: ingestDels,
};

const POLL = { timers: {} as Partial<Record<Poll, Timer>>, busy: new Set<Poll>(), watchUntil: 0 };

const TEN_MINUTES = 600_000;

const runs = ({ mode, finished }: Mission) => mode === 'live' && !finished;
const running = () => [...S.missions.values()].filter(runs);

const periods: Record<Poll, () => number> = {
  ops: () => 3000,
  dels: () => (running().length ? 1500 : 3000),
  agents() {
    if (running().some(({ agentId }) => S.hidden.has(agentId))) return 4000;
    return Date.now() < POLL.watchUntil ? 8000 : 60_000;
  },
};

/** Brings a poll forward, or puts it at its usual distance. */
function schedule(poll: Poll, ms = periods[poll]()) {
  clearTimeout(POLL.timers[poll]);
  POLL.timers[poll] = setTimeout(() => void turn(poll), ms);
}

export const schedOps = (ms?: number) => schedule('ops', ms);
export const schedDels = (ms?: number) => schedule('dels', ms);
export const schedAgents = (ms?: number) => schedule('agents', ms);

/** New agents are about to arrive one by one. */
export const watchAgents = () => void (POLL.watchUntil = Date.now() + TEN_MINUTES);

/** For work that the list of delegations lacks so far. */
export function requestDelsPoll() {
  if (!DEMO && !FIXTURE && !POLL.busy.has('dels')) schedDels(160);
}

export function startPolling() {
  if (FIXTURE) return;
  for (const poll of ['ops', 'dels', 'agents'] as const) schedule(poll);
}

export function stopPolling() {
  Object.values(POLL.timers).forEach(clearTimeout);
  POLL.timers = {};
}

async function turn(poll: Poll) {
  delete POLL.timers[poll];
  if (document.hidden || FIXTURE) return;
  if (!POLL.busy.has(poll)) {
    POLL.busy.add(poll);
    try {
      const data = await SRC[poll]();
      if (data !== UNCHANGED) ingest[poll](data);
      else if (poll === 'ops') noteWorking();
      if (poll !== 'agents') netOk();
      // a command decides by the clock as well
      if (data !== UNCHANGED || running().length) listRead.tell(poll);
    } catch (failure) {
      if (!(failure instanceof HttpError)) reportError(failure);
      else if (poll !== 'agents' && failure.status !== 401) netFail();
    } finally {
      POLL.busy.delete(poll);
    }
  }
  if (!document.hidden) schedule(poll);
}

export function netOk() {
  S.netFails = 0;
  connectionChanged.tell(true);
}

/** One failure is an accident; the second in a row is said. */
function netFail() {
  if (++S.netFails >= 2) connectionChanged.tell(false);
}
