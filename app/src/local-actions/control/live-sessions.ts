/** The running sessions in which agents control a browser or the computer, and the functions that end them. */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { news } from '../../foundation/event-hub.ts';
import { asList, asRecords, textOrJson } from '../../foundation/outside-values.ts';
import { record } from '../../owner-files/activity-log.ts';
import { loadConfig } from '../../settings/settings-record.ts';
import { cut } from '../../shared/cut.ts';
import type { ControlSession, ControlStateUpdate } from '../../shared/records/action.ts';
import type { ActivityEntry } from '../../shared/records/activity.ts';
import { shell } from '../../shell/index.ts';
import {
  clearPendingStop,
  flushPendingStops,
  recordPendingStop,
  sendStop,
  type Flushed,
} from '../journal.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { release } from '../resource-locks.ts';

export interface LiveSession {
  facts: ControlSession;
  expiry?: NodeJS.Timeout;
  /** One controller for each step that is still running. */
  running: Set<AbortController>;
  /** Closes the session's window, or releases the keyboard and mouse. */
  letGo?(): void;
}

/** Position and size of the strip with the Stop button, at the top of the primary display. */
export const BANNER = { top: 6, width: 660, height: 44 };

type SessionEndResult =
  { ended: true; reason: string; steps: number } | { ended: false; reason: string; note: string };

/** The running sessions, in the order of their start. */
const sessions = new Map<string, LiveSession>();

/** Tells the banner and the main window about changes to the control sessions. */
export const controlNews = news<[update: ControlStateUpdate]>();

export const controlSessions = (): ControlSession[] =>
  [...sessions.values()].map(({ facts }) => ({ ...facts }));

export const liveSession = (id: string) => sessions.get(id);

/** Whether the session belongs to another agent, so that the action can't use it. False if either agent is unknown. */
export const isOfAnother = ({ facts }: LiveSession, { agent_id }: OutboxAction) =>
  Boolean(agent_id && facts.agent_id && agent_id !== facts.agent_id);

export function addSession(session: LiveSession) {
  sessions.set(session.facts.id, session);
}

/** Removes a control session that couldn't start, without reporting an end. */
export function withdrawSession(session: LiveSession) {
  detach(session);
  despiteFailure('journal', () => clearPendingStop(session.facts.id));
}

/** Ends the control session before the first `await`; only the report to the platform follows. */
export async function endSession(
  id: string,
  reason = '',
  { tellServer = true } = {},
): Promise<SessionEndResult> {
  const session = sessions.get(id);
  if (!session) return { ended: false, reason, note: 'no such session on this machine' };
  const { facts } = session;
  detach(session);
  void record({ ...sessionRow(facts), status: 'ended', answer: reason || 'ended', steps: facts.steps });
  emitState('session_ended');

  if (!tellServer) despiteFailure('journal', () => clearPendingStop(id));
  else {
    despiteFailure('journal', () => recordPendingStop(id, reason || 'ended'));
    await sendStop(id).then(
      () => despiteFailure('journal', () => clearPendingStop(id)),
      () => {}, // the journal keeps the report and sends it later
    );
  }
  return { ended: true, reason, steps: facts.steps };
}

export async function stopAll(reason = 'stopped_by_owner'): Promise<string[]> {
  const ids = [...sessions.keys()];
  await Promise.all(ids.map((id) => endSession(id, reason)));
  return ids;
}

function detach(session: LiveSession) {
  const { facts, running } = session;
  clearTimeout(session.expiry);
  for (const step of running) step.abort();
  running.clear();
  sessions.delete(facts.id);
  despiteFailure('control', () => session.letGo?.());
  release('computer', facts.id);
}

export function emitState(reason: ControlStateUpdate['reason']) {
  try {
    controlNews.tell({ reason, sessions: controlSessions() });
  } catch (failure) {
    console.error(`control state listener failed: ${(failure as Error).message}`);
  }
}

export function sessionRow({ id, mode, goal, agent_id, agent_name }: ControlSession) {
  return {
    type: 'session',
    owner_id: loadConfig().owner_id ?? '',
    agent_id,
    agent_name,
    kind: 'control_session',
    subject: `${mode}: ${cut(goal, 200)}`,
    session_id: id,
  } satisfies Partial<ActivityEntry>;
}

/** Reports to the platform the sessions that ended in a crash or without a connection. */
export async function reconcileSessionsOnBoot(signal: AbortSignal): Promise<Flushed> {
  takeOlderFile(join(shell.app.folder('profile'), 'control-sessions.json'));
  const flushed = await flushPendingStops(signal);
  const { acknowledged, kept } = flushed;
  if (acknowledged.length + kept.length)
    console.log(
      `[control] boot reconcile: released ${acknowledged.length} orphaned session(s), ${kept.length} still to report`,
    );
  return flushed;
}

/**
 * Reads the file in which an older version of the app kept its control sessions, notes in the journal that they have
 * ended, for the report to the platform, and deletes the file.
 */
function takeOlderFile(file: string) {
  let rows: unknown;
  try {
    rows = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return; // the file is missing or unreadable
  }
  if (!Array.isArray(rows)) return;
  for (const { id } of asRecords(asList(rows))) if (id) recordPendingStop(textOrJson(id), 'app_restarted');
  rmSync(file, { force: true });
}

function despiteFailure(name: string, step: () => unknown) {
  try {
    step();
  } catch (failure) {
    console.error(`${name} failed for a control session: ${(failure as Error).message}`);
  }
}
