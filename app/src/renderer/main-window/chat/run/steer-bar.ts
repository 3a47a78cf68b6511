// Beside the activity line while a run is live: a field for a note that leaves the composer's draft alone, and "Stop".
import { $ } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { onPlace, openKeys, type place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { onRunChanged } from './run-state.ts';
import { steerRun, stopRun } from './steer-and-stop.ts';

/** Takes words that the bar can't hold any longer, with the place they were written in. */
export type KeepNote = (writtenIn: typeof place, note: string) => void;

const field = () => $<HTMLInputElement>('steer-input');
const isLive = () => state.run.busy && state.run.runId !== '';

export function startSteerBar(keepNote: KeepNote) {
  async function sendNote() {
    const note = field().value.trim();
    if (!note || field().readOnly) return;
    const writtenIn = openKeys();
    const here = stillHere('conversation');
    field().readOnly = true;
    const taken = (await steerRun(note)) === 'taken';
    const stillInField = here() && field().readOnly;
    if (stillInField) field().readOnly = false;
    if (taken && stillInField) field().value = '';
    if (!taken && !stillInField) keepNote(writtenIn, note);
  }

  function hide() {
    const { value, readOnly: onItsWay } = field();
    if ($('steer-bar').contains(document.activeElement)) $('input').focus();
    $('steer-bar').classList.add('hidden');
    Object.assign(field(), { value: '', readOnly: false });
    if (value.trim() && !onItsWay) keepNote(openKeys(), value);
  }

  $('btn-steer').onclick = sendNote;
  $('btn-cancel-run').onclick = stopRun;
  field().onkeydown = (event) => {
    if (event.key === 'Enter' && !isComposing(event)) void sendNote();
  };
  onPlace('left', hide);
  onRunChanged(() => (isLive() ? $('steer-bar').classList.remove('hidden') : hide()));
}
