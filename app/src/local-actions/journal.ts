/**
 * The journal of claimed actions whose end the platform hasn't confirmed. It makes sure that an effect runs at most
 * once and that its report is sent until it arrives. Nothing is cached; a failed write throws.
 */
import { join } from 'node:path';
import { changeJson, readJson } from '../foundation/json-file.ts';
import { asList } from '../foundation/outside-values.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { segment } from '../shared/platform-path.ts';
import { actionRoute, CALL_LIMIT, type OutboxAction, type Outcome, type Reclaimed } from './outbox-action.ts';

/** `status`, `result` and `error` are set when the state is `result_pending`. */
interface JournalEntry extends Partial<Outcome> {
  id: string;
  kind: string;
  claim_token: string;
  /** The report is sent only while this owner is signed in. */
  owner_id: string;
  device_id: string;
  run_id: string;
  /** `claiming`: the platform hasn't answered the claim, and may have given the action to this computer. */
  state: 'claiming' | 'claimed' | 'executing' | 'result_pending';
  updated_at: number;
  /** How many of the action's reports failed, or how many of its claims had no answer. */
  attempts: number;
}

/** A control session whose end the platform hasn't confirmed. */
interface PendingStop {
  id: string;
  reason: string;
  updated_at: number;
}

export interface Flushed {
  acknowledged: string[];
  kept: string[];
}

interface Journal {
  actions: Map<string, JournalEntry>;
  stops: Map<string, PendingStop>;
  /** Maps the ids of actions whose report the platform has confirmed to their final status, the newest last. */
  finished: Map<string, Outcome['status']>;
}

const MOST_FINISHED = 500;

/** The outcome of an effect that was running when the app ended. */
export const outcomeUnknown: Outcome = {
  status: 'failed',
  result: { code: 'outcome_unknown' },
  error:
    'outcome_unknown: the desktop app restarted while this was executing; the effect was not verified, check before retrying',
};

/**
 * The outcome of an action whose claim had no answer. If the claim succeeded, the platform doesn't list the action
 * again, so the agent has to be told that nothing was done.
 */
const neverBegun: Outcome = {
  status: 'cancelled',
  result: { code: 'not_started' },
  error: "the platform's answer to this computer's claim was lost; nothing was executed",
};

const afterRestart: Partial<Record<JournalEntry['state'], Outcome>> = {
  claimed: {
    status: 'cancelled',
    result: { code: 'not_started' },
    error: 'the desktop app restarted before this action started; nothing was executed',
  },
  executing: outcomeUnknown,
};

let file = '';

export function openJournal(profileFolder: string) {
  file = join(profileFolder, 'action-journal.json');
}

export function entries(state?: JournalEntry['state']): JournalEntry[] {
  return [...load().actions.values()].filter((entry) => !state || entry.state === state);
}

/** Notes an action that is about to be claimed. Returns whether an earlier claim of the action is still unanswered. */
export function recordClaiming(action: Reclaimed, owner_id: string): boolean {
  const earlier = entries('claiming').find(({ id }) => id === action.id);
  enter(action, {
    state: 'claiming',
    claim_token: '',
    owner_id,
    attempts: earlier ? earlier.attempts + 1 : 0,
  });
  return Boolean(earlier);
}

export function recordClaimed(action: OutboxAction, claim_token: string, owner_id: string) {
  enter(action, { state: 'claimed', claim_token, owner_id, attempts: 0 });
}

function enter(
  { id, kind, device_id, run_id }: Reclaimed,
  claim: Pick<JournalEntry, 'state' | 'claim_token' | 'owner_id' | 'attempts'>,
) {
  const entry = { id, kind, device_id, run_id, ...claim, updated_at: Date.now() };
  change(({ actions }) => actions.set(id, entry));
}

/** The signed-in owner's claims that the platform hasn't answered. */
export function unansweredClaims(): JournalEntry[] {
  const { owner_id = '' } = loadConfig();
  return entries('claiming').filter((entry) => entry.owner_id === owner_id);
}

/**
 * Reports that an action wasn't started, so that the agent needn't wait for its deadline. Without a claim token the
 * platform accepts this only if it gave the action to this computer.
 */
export function reportNeverBegun(id: string, claim_token: string) {
  change((journal) => update(journal, id, () => ({ state: 'result_pending', claim_token, ...neverBegun })));
}

/** Notes that the effect begins. Throws if the claim isn't in the journal: a crash would then never be reported. */
export function markExecuting(id: string) {
  change((journal) => {
    if (!journal.actions.has(id)) throw new Error('the journal no longer holds this action');
    update(journal, id, () => ({ state: 'executing' }));
  });
}

export function markResultPending(id: string, { status, result, error }: Outcome) {
  change((journal) => update(journal, id, () => ({ state: 'result_pending', status, result, error })));
}

/** Removes an action whose end the platform has confirmed. Keeps the action's id, in case the action is sent again. */
export function markAcknowledged(id: string) {
  change(({ actions, finished }) => {
    const status = actions.get(id)?.status;
    actions.delete(id);
    if (!status) return;
    finished.delete(id);
    finished.set(id, status);
    for (const oldest of [...finished.keys()].slice(0, -MOST_FINISHED)) finished.delete(oldest);
  });
}

/** The status of an action that was already reported; undefined for other actions. */
export const finishedAs = (id: string) => load().finished.get(id);

export function bumpAttempt(id: string) {
  change((journal) => update(journal, id, ({ attempts }) => ({ attempts: attempts + 1 })));
}

/** After a restart, notes a report for each action that was interrupted. None of these actions is run again. */
export function reconcileOnBoot() {
  change((journal) => {
    for (const { id, state } of journal.actions.values()) {
      const outcome = afterRestart[state];
      if (outcome) update(journal, id, () => ({ state: 'result_pending', ...outcome }));
    }
  });
}

/** Whether the platform has refused for good. After any other failure another attempt may succeed. */
export const isFinal = ({ refusal = 0 }: PlatformError) => [400, 403, 404, 409, 410, 422].includes(refusal);

/** Sends an action's report. Resolves when the platform knows how the action ended, even if it knew that before. */
export async function sendReport(
  { id, claim_token, status, result, error }: Pick<JournalEntry, 'id' | 'claim_token' | keyof Outcome>,
  signal?: AbortSignal,
) {
  const claimant = claim_token ? { claim_token } : { claim_token, device_id: loadConfig().device_id };
  const report = { ...claimant, status, result, error };
  await api('POST', actionRoute(id, 'complete'), report, { signal, timeoutMs: CALL_LIMIT }).catch(
    (failure: PlatformError) => {
      const isSettled = failure.refusal === 409 || failure.refusal === 404;
      if (!isSettled && (claim_token || !isFinal(failure))) throw failure;
    },
  );
}

/** Sends the signed-in owner's waiting reports one by one, without the actions in `except`, which report themselves. */
export async function flushResults(signal: AbortSignal, except: string[] = []): Promise<Flushed> {
  const flushed: Flushed = { acknowledged: [], kept: [] };
  for (const entry of entries('result_pending')) {
    if (signal.aborted) break;
    if (except.includes(entry.id) || entry.owner_id !== (loadConfig().owner_id ?? '')) continue;
    const arrived = await succeeds(sendReport(entry, signal));
    if (arrived) markAcknowledged(entry.id);
    else bumpAttempt(entry.id);
    flushed[arrived ? 'acknowledged' : 'kept'].push(entry.id);
  }
  return flushed;
}

export function pendingStops(): PendingStop[] {
  return [...load().stops.values()];
}

export function recordPendingStop(id: string, reason: string) {
  change(({ stops }) => stops.set(id, { id, reason, updated_at: Date.now() }));
}

export function clearPendingStop(id: string) {
  change(({ stops }) => stops.delete(id));
}

export async function flushPendingStops(signal: AbortSignal): Promise<Flushed> {
  const flushed: Flushed = { acknowledged: [], kept: [] };
  for (const { id } of pendingStops()) {
    const arrived = await succeeds(sendStop(id, signal));
    if (arrived) clearPendingStop(id);
    flushed[arrived ? 'acknowledged' : 'kept'].push(id);
  }
  return flushed;
}

/** Tells the platform that a control session has ended. Resolves also if the platform doesn't know the session. */
export async function sendStop(sessionId: string, signal?: AbortSignal) {
  const route = `/api/desktop/sessions/${segment(sessionId)}/stop`;
  await api('POST', route, undefined, { signal, timeoutMs: CALL_LIMIT }).catch((failure: PlatformError) => {
    if (failure.refusal !== 404) throw failure;
  });
}

/** Clears the journal at the sign-out. Never throws: an entry that can't be removed is never sent for another owner. */
export function clearJournal() {
  try {
    change(({ actions, stops }) => {
      actions.clear();
      stops.clear();
    });
  } catch (failure) {
    console.error(`the action journal was not cleared: ${(failure as Error).message}`);
  }
}

function succeeds(call: Promise<void>): Promise<boolean> {
  return call.then(
    () => true,
    () => false,
  );
}

function update({ actions }: Journal, id: string, next: (entry: JournalEntry) => Partial<JournalEntry>) {
  const entry = actions.get(id);
  if (entry) actions.set(id, { ...entry, ...next(entry), updated_at: Date.now() });
}

function load(): Journal {
  return readJournal(readJson(file));
}

function change(edit: (journal: Journal) => void) {
  changeJson(file, (stored) => {
    const journal = readJournal(stored);
    edit(journal);
    return {
      actions: Object.fromEntries(journal.actions),
      pending_stops: Object.fromEntries(journal.stops),
      finished: [...journal.finished],
    };
  });
}

function readJournal(stored: unknown): Journal {
  const { actions, pending_stops, finished }: Record<string, unknown> = Object(stored);
  return {
    actions: byId(actions),
    stops: byId(pending_stops),
    finished: new Map(
      asList(finished).filter((row): row is [string, Outcome['status']] => Array.isArray(row)),
    ),
  };
}

function byId<Row extends { id: string }>(part: unknown): Map<string, Row> {
  const rows = Object.entries<Row | null>(Object(part));
  return new Map(rows.filter((pair): pair is [string, Row] => pair[1]?.id === pair[0]));
}
