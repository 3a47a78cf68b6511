// The bar that is shown during a run: "Stop", and a field for corrections, so that the composer keeps its draft.
import { $ } from '../../../shared/element.ts';
import { onEnter } from '../../../shared/keys.ts';
import { isOpen, onPlace, openPlaceKeys, type place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { onRunChanged } from './run-state.ts';
import { stopRun, type Steered } from './steer-and-stop.ts';

export interface SteerBarNeighbours {
  /** Puts a correction that wasn't sent into the draft of its conversation. `message` is the correction's id. */
  keepNote(writtenIn: typeof place, note: string, more: { message?: string }): void;
  steer(note: string, id: string): Promise<{ steered: Steered }>;
}

const field = () => $<HTMLInputElement>('steer-input');
const isLive = () => state.run.busy && state.run.runId !== '';

export function startSteerBar({ keepNote, steer }: SteerBarNeighbours) {
  /** The id of a correction that the run didn't take and that is in the field again, until the field is emptied. */
  let cameBack: string | undefined;

  async function sendNote() {
    const note = field().value.trim();
    if (!note) return;
    const writtenIn = openPlaceKeys();
    const message = cameBack ?? crypto.randomUUID();
    empty();
    if ((await steer(note, message)).steered === 'taken') return;
    const isHere = isOpen(writtenIn.agentId, writtenIn.conversationId);
    if (!isHere || !isLive() || field().value) return keepNote(writtenIn, note, { message });
    field().value = note;
    cameBack = message;
  }

  function hide() {
    const { value } = field();
    if ($('steer-bar').contains(document.activeElement)) $('input').focus();
    $('steer-bar').classList.add('hidden');
    const message = cameBack;
    empty();
    if (value.trim()) keepNote(openPlaceKeys(), value, { message });
  }
  function empty() {
    field().value = '';
    cameBack = undefined;
  }

  $('btn-steer').onclick = sendNote;
  $('btn-cancel-run').onclick = stopRun;
  field().oninput = () => void (field().value || (cameBack = undefined));
  field().onkeydown = onEnter(sendNote);
  onPlace('left', hide);
  onRunChanged(() => (isLive() ? $('steer-bar').classList.remove('hidden') : hide()));
}
