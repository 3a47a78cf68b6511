// Staying in control of a run: a note that corrects it while it works, and the request to stop it.
import { listeners } from '../../../shared/listeners.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { keptFor, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside, setActivity } from './activity-line.ts';
import { changeRun } from './run-state.ts';

const stopAsked = listeners();
export const onStopAsked = stopAsked.add;

const stop = keptFor('conversation', () => ({ underWay: false }));

/** `unsure`: the run may have taken the note, though no answer came. */
type Steered = 'taken' | 'refused' | 'unsure';

/** The activity line says how it went; unless the run took it, the note stays the caller's. */
export async function steerRun(note: string): Promise<Steered> {
  const { runId } = state.run;
  if (!runId) {
    sayAside(() => t('steer_too_early'));
    return 'refused';
  }
  const here = stillHere('conversation');
  try {
    const taken = (await qv2Here().steerRun(place.agentId, runId, note)).steered !== false;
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
  const asking = stop();
  if (!runId || asking.underWay) return;
  const here = stillHere('conversation');
  asking.underWay = true;
  stopAsked.tell();
  try {
    await qv2Here().cancelRun(place.agentId, runId);
    // the run may have settled before this answer came
    if (here() && state.run.runId === runId) showStopping();
  } catch (failure) {
    if (here()) sayAside(() => friendlyError(failure));
  } finally {
    asking.underWay = false;
  }
}

export function showStopping() {
  changeRun({ cancelPending: true });
  setActivity(() => t('run_cancel_pending'));
}
