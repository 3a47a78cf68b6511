// Three polls keep the page's data up to date, because the platform offers no stream. Each poll schedules its next read
// when the last one ends, sooner while commands run. A hidden page doesn't poll.
import { readsInOrder } from '../../../shared/late-answers.ts';
import { listeners } from '../../shared/listeners.ts';
import { DEMO, FIXTURE } from '../page/environment.ts';
import { HttpError, UNCHANGED } from '../page/platform-access.ts';
import { Live, type DataSource } from '../page/routes.ts';
import { connectionChanged } from './board.ts';
import { ingestAgents, ingestDels, ingestOps, noteWorking } from './ingest.ts';
import type { Mission, Timer } from './mission-records.ts';
import { S } from './store.ts';

type Poll = 'ops' | 'dels' | 'agents';

let SRC: DataSource = Live;
export const source = () => SRC;
export const playFrom = (data: DataSource) => void (SRC = data);

/** Tells that the agents, their current activities or the work that they hand on have been read and stored. */
export const listRead = listeners<Poll>();

export const ingest: Record<Poll, (data: unknown) => void> = {
  agents: ingestAgents,
  ops: ingestOps,
  dels: ingestDels,
};

const POLL = { timers: {} as Partial<Record<Poll, Timer>>, busy: new Set<Poll>(), watchUntil: 0 };

const TEN_MINUTES = 600_000;

const begin: Record<Poll, ReturnType<typeof readsInOrder>> = {
  ops: readsInOrder(),
  dels: readsInOrder(),
  agents: readsInOrder(),
};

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

/** Schedules the next read, by default at the usual interval. */
function schedule(poll: Poll, ms = periods[poll]()) {
  clearTimeout(POLL.timers[poll]);
  POLL.timers[poll] = setTimeout(() => void turn(poll), ms);
}

export const schedOps = (ms?: number) => schedule('ops', ms);
export const schedDels = (ms?: number) => schedule('dels', ms);
export const schedAgents = (ms?: number) => schedule('agents', ms);

/** Reads the list of agents more often for a while, because new agents will arrive one by one. */
export const watchAgents = () => void (POLL.watchUntil = Date.now() + TEN_MINUTES);

/** Reads the delegations soon, because a run mentions a delegation that the list doesn't contain yet. */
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

/**
 * Reads and stores the agents, their current activities or the work that they hand on. Returns `UNCHANGED` if there is
 * nothing new, or if a read that began later has been stored.
 */
export async function readNow(poll: Poll): Promise<unknown> {
  const isWanted = begin[poll]();
  const data = await SRC[poll]();
  if (data === UNCHANGED || !isWanted()) return UNCHANGED;
  ingest[poll](data);
  return data;
}

async function turn(poll: Poll) {
  delete POLL.timers[poll];
  if (document.hidden || FIXTURE) return;
  if (!POLL.busy.has(poll)) {
    POLL.busy.add(poll);
    try {
      const data = await readNow(poll);
      if (data === UNCHANGED && poll === 'ops') noteWorking();
      if (poll !== 'agents') netOk();
      // running commands can also time out, so listeners are called even if nothing has changed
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

/** Counts failed reads. A lost connection is only reported after the second failure in a row. */
function netFail() {
  if (++S.netFails >= 2) connectionChanged.tell(false);
}
