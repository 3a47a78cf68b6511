/**
 * What was claimed here and is not yet acknowledged by the platform. With it an effect runs at most once, while its
 * report is sent as often as it takes. Nothing is held in memory, and a write that fails is the caller's failure.
 */
import { join } from 'node:path';
import { changeJson, readJson } from '../foundation/json-file.ts';
import { asList } from '../foundation/outside-values.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { segment } from '../shared/platform-path.ts';
import { actionRoute, CALL_LIMIT, type OutboxAction, type Outcome, type Reclaimed } from './outbox-action.ts';

/** The outcome is there from `result_pending` on. */
export interface JournalEntry extends Partial<Outcome> {
  id: string;
  kind: string;
  claim_token: string;
  /** Its report goes out only under this owner's session. */
  owner_id: string;
  device_id: string;
  run_id: string;
  /** `claiming` until the platform has answered, which may have given the action to this computer meanwhile. */
  state: 'claiming' | 'claimed' | 'executing' | 'result_pending';
  updated_at: number;
  /** Reports that failed, or claims without an answer. */
  attempts: number;
}

/** A control session that ended here without the platform having heard of it. */
export interface PendingStop {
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
  /** By id, the latest last. */
  finished: Map<string, Outcome['status']>;
}

const MOST_FINISHED = 500;

/** Of an effect under which the app ended. */
export const outcomeUnknown: Outcome = {
  status: 'failed',
  result: { code: 'outcome_unknown' },
  error:
    'outcome_unknown: the desktop app restarted while this was executing; the effect was not verified, check before retrying',
};

/** Of an action that the platform may count as claimed here, and won't give again. */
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

/** Before the platform is asked. Answers whether an earlier claim is still without an answer. */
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

/** The signed-in owner's. They may be this computer's without its knowing. */
export function unansweredClaims(): JournalEntry[] {
  const { owner_id = '' } = loadConfig();
  return entries('claiming').filter((entry) => entry.owner_id === owner_id);
}

/** The agent needn't wait until the action runs out. A report without a token only counts if the claim was ours. */
export function reportNeverBegun(id: string, claim_token: string) {
  change((journal) => update(journal, id, () => ({ state: 'result_pending', claim_token, ...neverBegun })));
}

/** Fails when the claim is gone: a restart could not tell the platform of an effect that began without it. */
export function markExecuting(id: string) {
  change((journal) => {
    if (!journal.actions.has(id)) throw new Error('the journal no longer holds this action');
    update(journal, id, () => ({ state: 'executing' }));
  });
}

export function markResultPending(id: string, { status, result, error }: Outcome) {
  change((journal) => update(journal, id, () => ({ state: 'result_pending', status, result, error })));
}

/** The platform holds the action's end. Should it grant the action again, the effect isn't made again. */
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

/** How an action ended here of which the platform had heard; nothing for any other. */
export const finishedAs = (id: string) => load().finished.get(id);

export function bumpAttempt(id: string) {
  change((journal) => update(journal, id, ({ attempts }) => ({ attempts: attempts + 1 })));
}

/** What the app's last exit interrupted becomes a report. Nothing runs again. */
export function reconcileOnBoot() {
  change((journal) => {
    for (const { id, state } of journal.actions.values()) {
      const outcome = afterRestart[state];
      if (outcome) update(journal, id, () => ({ state: 'result_pending', ...outcome }));
    }
  });
}

/** Whether the platform's answer to a claim or a report stands: any other failure may pass. */
export const isFinal = ({ refusal = 0 }: PlatformError) => [400, 403, 404, 409, 410, 422].includes(refusal);

/** Resolves when the platform holds the action's end: from this report, or from before it. */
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

/** Sends the signed-in owner's waiting reports, one at a time; `except` names those that are on their way already. */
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

/** Resolves when the platform holds the session's end, or knows no such session. */
export async function sendStop(sessionId: string, signal?: AbortSignal) {
  const route = `/api/desktop/sessions/${segment(sessionId)}/stop`;
  await api('POST', route, undefined, { signal, timeoutMs: CALL_LIMIT }).catch((failure: PlatformError) => {
    if (failure.refusal !== 404) throw failure;
  });
}

/** The owner leaves or is replaced. Never fails: what can't be cleared is still sent under no other owner. */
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
