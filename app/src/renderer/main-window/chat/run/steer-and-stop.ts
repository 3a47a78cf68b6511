// Staying in control of a run: a note that corrects it while it works, and the request to stop it.
import { listeners } from '../../../shared/listeners.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside, setActivity } from './activity-line.ts';
import { changeRun } from './run-state.ts';

const stopAsked = listeners();
export const onStopAsked = stopAsked.add;

/** The runs that were asked to stop from here, from the press on. What ends does nothing more that it is told. */
const stopping = new Set<string>();
export const isStopping = (runId: string) => stopping.has(runId);

/** `unsure`: the run may have taken the note, though no answer came. */
export type Steered = 'taken' | 'refused' | 'unsure';

/** The activity line says how it went; unless the run took it, the note stays the caller's. */
export async function steerRun(note: string, id?: string): Promise<Steered> {
  const { runId } = state.run;
  if (!runId) {
    sayAside(() => t('steer_too_early'));
    return 'refused';
  }
  if (state.run.cancelPending) return 'refused';
  const here = stillHere('conversation');
  const [calls, { agentId, conversationId }] = [qv2Here(), place];
  try {
    const taken = (await calls.steerRun(agentId, runId, note, id, conversationId)).steered !== false;
    if (here()) sayAside(() => t(taken ? 'steer_sent' : 'steer_too_late'));
    return taken ? 'taken' : 'refused';
  } catch (failure) {
    if (here()) sayAside(() => friendlyError(failure));
    return isUnsure(failure) ? 'unsure' : 'refused';
  }
}

/** Only asks: the run stays busy until it settles. */
export async function stopRun() {
  const { runId } = state.run;
  if (!runId || stopping.has(runId)) return;
  stopping.add(runId);
  stopAsked.tell();
  showStopping();
  try {
    await qv2Here().cancelRun(place.agentId, runId);
  } catch (failure) {
    stopping.delete(runId);
    if (state.run.runId !== runId) return;
    changeRun({ cancelPending: false });
    setActivity(() => t('thinking'));
    sayAside(() => friendlyError(failure));
  }
}

export function showStopping() {
  changeRun({ cancelPending: true });
  setActivity(() => t('run_cancel_pending'));
}
