// Correcting a running agent with a note, and stopping it.
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { joined } from '../../../words/figures.ts';
import { t } from '../../../words/lookup.ts';
import { hideNotice, showNotice } from '../../ground/layout/index.ts';
import { agentName, isOpen, onPlace, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside, setActivity } from './activity-line.ts';
import { changeRun } from './run-state.ts';

const stopAsked = listeners();
export const onStopAsked = stopAsked.add;

/** Runs that were asked to stop in this window, and therefore take no more corrections. */
const stopping = new Set<string>();
export const isStopping = (runId: string) => stopping.has(runId);

let openConversation: (agentId: string, conversation: string) => Promise<void>;
const unstoppedKey = (agentId: string, conversation: string) => `unstopped ${agentId} ${conversation}`;

export function startStopping(open: typeof openConversation) {
  openConversation = open;
  qv2.onRunSettled(({ kind, runId }) => void (kind === 'terminal' && stopping.delete(runId)));
  onPlace('entered', () => hideNotice(unstoppedKey(place.agentId, place.conversationId)));
}

/** Whether the run took a correction. `unsure`: no answer came, but the run may have taken it. */
export type Steered = 'taken' | 'refused' | 'unsure';

/**
 * Sends the correction `note` to the run. The line under the chat shows the result. Keep `note` unless it was taken.
 */
export async function steerRun(note: string, id?: string): Promise<{ steered: Steered; failure?: unknown }> {
  const { runId } = state.run;
  if (!runId) {
    sayAside(() => t('steer_too_early'));
    return { steered: 'refused' };
  }
  if (state.run.cancelPending) return { steered: 'refused' };
  const here = stillHere('conversation');
  const [calls, { agentId, conversationId }] = [qv2OfOpenBusiness(), place];
  try {
    const taken = (await calls.steerRun(agentId, runId, note, id, conversationId)).steered !== false;
    if (here()) sayAside(() => t(taken ? 'steer_sent' : 'steer_too_late'));
    return { steered: taken ? 'taken' : 'refused' };
  } catch (failure) {
    if (here()) sayAside(() => friendlyError(failure));
    return { steered: isUnsure(failure) ? 'unsure' : 'refused', failure };
  }
}

/** Asks the run to stop. The run stays busy until it settles. */
export async function stopRun() {
  const { runId } = state.run;
  if (!runId || stopping.has(runId)) return;
  const { agentId, conversationId } = place;
  stopping.add(runId);
  stopAsked.tell();
  showStopping();
  try {
    await qv2OfOpenBusiness().cancelRun(agentId, runId);
  } catch (failure) {
    if (!stopping.delete(runId)) return; // the run has ended meanwhile
    if (!isOpen(agentId, conversationId)) return tellElsewhere(agentId, conversationId, failure);
    if (state.run.runId !== runId) return;
    changeRun({ cancelPending: false });
    setActivity(() => t('thinking'));
    sayAside(() => friendlyError(failure));
  }
}

/** Tells the owner, who is in another conversation by now, that the run couldn't be stopped. */
function tellElsewhere(agentId: string, conversationId: string, failure: unknown) {
  const name = agentName(agentId);
  showNotice(unstoppedKey(agentId, conversationId), {
    title: () => joined(name, t('stop_failed')),
    body: () => friendlyError(failure),
    ...{ tone: 'bad', everywhere: true, closable: true },
    // an agent whose name this window doesn't know belongs to another business, so it can't be opened
    ...(name && { action: () => openConversation(agentId, conversationId) }),
  });
}

export function showStopping() {
  changeRun({ cancelPending: true });
  setActivity(() => t('run_cancel_pending'));
}
