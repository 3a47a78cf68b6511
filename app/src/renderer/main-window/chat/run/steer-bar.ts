// Beside the activity line while a run is live: a field for a note that leaves the composer's draft alone, and "Stop".
import { $ } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { isOpen, onPlace, openKeys, type place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { onRunChanged } from './run-state.ts';
import { stopRun, type Steered } from './steer-and-stop.ts';

export interface SteerBarNeighbours {
  /** Takes words that the bar can't hold any longer, with the place they were written in. */
  keepNote(writtenIn: typeof place, note: string): void;
  steer(note: string): Promise<{ steered: Steered }>;
}

const field = () => $<HTMLInputElement>('steer-input');
const isLive = () => state.run.busy && state.run.runId !== '';

export function startSteerBar({ keepNote, steer }: SteerBarNeighbours) {
  async function sendNote() {
    const note = field().value.trim();
    if (!note) return;
    const writtenIn = openKeys();
    field().value = '';
    if ((await steer(note)).steered === 'taken') return;
    const isHere = isOpen(writtenIn.agentId, writtenIn.conversationId);
    if (isHere && isLive() && !field().value) field().value = note;
    else keepNote(writtenIn, note);
  }

  function hide() {
    const { value } = field();
    if ($('steer-bar').contains(document.activeElement)) $('input').focus();
    $('steer-bar').classList.add('hidden');
    field().value = '';
    if (value.trim()) keepNote(openKeys(), value);
  }

  $('btn-steer').onclick = sendNote;
  $('btn-cancel-run').onclick = stopRun;
  field().onkeydown = (event) => {
    if (event.key === 'Enter' && !isComposing(event)) void sendNote();
  };
  onPlace('left', hide);
  onRunChanged(() => (isLive() ? $('steer-bar').classList.remove('hidden') : hide()));
}
