// The window's one copy of where updating stands, and the sentence that says it.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isolate } from '../../../words/isolated.ts';
import { t, tf } from '../../../words/lookup.ts';

const changed = listeners();
let known: UpdateStatus | null = null;

/** Null until it has been read or told. */
export const updateState = (): Readonly<UpdateStatus> | null => known;

export const onUpdateState = changed.add;

export function startUpdateLine() {
  qv2.onUpdateChanged(takeUpdateState);
}

/** After a failure the last state stays. */
export async function refreshUpdateState(): Promise<UpdateStatus> {
  const next = await qv2.updateStatus();
  takeUpdateState(next);
  return next;
}

/** For the answer of a change. */
export function takeUpdateState(next: UpdateStatus) {
  known = next;
  changed.tell();
}

/** Empty while nothing is known. */
export function updateStateLine(state = updateState()): string {
  if (!state) return '';
  const { supported, phase, update, last_failure, progress, error } = state;
  const running = isolate(state.running_version);
  const version = isolate(update?.version || last_failure?.version || '');
  if (!supported) return tf('updates_unsupported', { version: running });
  if (phase === 'blocked') return tf('updates_blocked', { version, running });
  if (phase === 'downloading') return tf('updates_downloading', { percent: Math.round(progress * 100) });
  if (phase === 'checking') return t('updates_checking');
  if (phase === 'error') return failureLine(error);
  if (update && (phase === 'ready' || phase === 'available' || phase === 'full_install'))
    return tf(`updates_${phase}`, { version });
  return tf('updates_current', { version: running });
}

/** What any call can meet (no network, a full disk) has a sentence in the owner's language; a refusal is quoted. */
function failureLine(error: string) {
  const failed = t('updates_error');
  if (!error) return failed;
  const sentence = friendlyError(error, 'updates_error');
  const isKnown = sentence !== failed && !error.endsWith(sentence);
  return isKnown ? `${failed} ${sentence}` : tf('updates_failed', { reason: isolate(error) });
}
