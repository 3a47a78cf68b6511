// The state of the app's updates as the window knows it, and the sentence that describes it.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isolate } from '../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';

const changed = listeners();
let known: UpdateStatus | null = null;

/** The state of the app's updates; null until it was read or the main process has sent it. */
export const updateState = (): Readonly<UpdateStatus> | null => known;

export const onUpdateState = changed.add;

export function startUpdateLine() {
  qv2.onUpdateChanged(takeUpdateState);
}

/** Reads the state of updates. Throws if that fails; the window then keeps the last state. */
export async function refreshUpdateState(): Promise<UpdateStatus> {
  const next = await qv2.updateStatus();
  takeUpdateState(next);
  return next;
}

/** Stores a state of updates that the main process has sent or returned, and tells the listeners. */
export function takeUpdateState(next: UpdateStatus) {
  known = next;
  changed.tell();
}

/** The sentence for the state of updates; empty while the state isn't known. */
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

const failureLine = (error: string) => [t('updates_error'), updateFailure(error)].filter(Boolean).join(' ');

/** Matches the updater's own messages, which were written for the crash log, with sentences for the owner. */
const refusals: [RegExp, WordKey][] = [
  [/newer app|no full installer|Windows only|need Windows/, 'updates_by_hand'],
  [/^payload |different size|not the size|larger than|checksum does not match/, 'updates_damaged'],
  [/signature|signed by|trusted|manifest|update key|checksum|address|our server/, 'updates_untrusted'],
];

/** A sentence that says why an update has failed; empty if the reason isn't known. */
export function updateFailure(cause: unknown): string {
  const message = String(cause ?? '');
  const refusal = refusals.find(([form]) => form.test(message));
  if (refusal) return t(refusal[1]);
  const sentence = friendlyError(cause, 'updates_error');
  // shows only translated sentences, for example for a full disk, and never the error's English text
  return sentence === t('updates_error') || message.endsWith(sentence) ? '' : sentence;
}
