// The text box, and the button beside it that sends or stops. Both follow the run's state and the typed text.
import { ARM_DELAY_MS } from '../../../../shared/records/approval.ts';
import { iconEl } from '../../../look/icons.ts';
import { $ } from '../../../shared/element.ts';
import { textDirection } from '../../../shared/text-direction.ts';
import { localize, nameControl } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { onPlace, place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { onRunChanged, stopRun } from '../run/index.ts';
import { box, boxDraft, paintWithBox, takeFocus } from './box.ts';
import { handleComposerKey, onComposerKey } from './composer-keys.ts';
import { closeList } from './lists/popup-list.ts';
import { send } from './send-message.ts';
import { onModeChanged, shownMode } from './working/working-mode.ts';

const button = () => $<HTMLButtonElement>('btn-send');

export function startControls() {
  localize(box(), () => t('composer_label'), 'ariaLabel');
  box().addEventListener('keydown', handleComposerKey);
  onComposerKey('send', sendOnEnter);
  button().onclick = press;
  // clicking anywhere in the frame keeps the caret in the box
  $('composer-frame').onmousedown = (event) => {
    if (event.target === box()) return;
    event.preventDefault();
    box().focus();
  };

  holdHeightWhileEditing();

  paint();
  paintWithBox(paint);
  paintWithBox(() => (box().dir = textDirection(box().value)));
  onRunChanged(paint);
  onModeChanged(paint);
  onPlace('entered', takeFocus);
}

/** Keeps the box's height while its text is replaced: it is empty for a moment, and would shrink. */
function holdHeightWhileEditing() {
  const { style } = box();
  box().addEventListener('beforeinput', () => (style.minBlockSize = `${box().offsetHeight}px`));
  paintWithBox(() => (style.minBlockSize = ''));
}

function sendOnEnter(event: KeyboardEvent) {
  if (event.key !== 'Enter' || event.shiftKey) return false;
  void send();
  return true;
}

function press() {
  closeList();
  if (button().ariaDisabled) return;
  void (stops() ? stopRun() : send());
}

function isEmpty() {
  const { text, attachments } = boxDraft();
  return !text.trim() && !attachments.length;
}

const stops = () => state.run.busy && isEmpty();

/** Time at which the button became "Stop"; 0 while it is "Send". */
let stopSince = 0;

/** Whether "Stop" can be pressed. Not at first, so that a double click on "Send" doesn't stop the new run. */
function isStopArmed(canStop: boolean) {
  if (!canStop) stopSince = 0;
  else if (!stopSince) {
    stopSince = performance.now();
    setTimeout(paint, ARM_DELAY_MS + 1);
  }
  return canStop && performance.now() - stopSince >= ARM_DELAY_MS;
}

function placeholder() {
  if (state.run.busy) return t('composer_placeholder_live');
  return t(shownMode() === 'plan' ? 'composer_placeholder_plan' : 'composer_placeholder');
}

function paint() {
  box().disabled = !place.agentId;
  localize(box(), placeholder, 'placeholder');

  const stop = stops();
  const isArmed = isStopArmed(stop && state.run.runId !== '');
  // not `disabled`, which would take the keyboard focus away from the button
  button().ariaDisabled = (stop ? isArmed : !isEmpty()) ? null : 'true';
  if (button().firstChild && button().classList.contains('stop') === stop) return;
  button().classList.toggle('stop', stop);
  button().replaceChildren(iconEl(stop ? 'stop' : 'send', 16));
  const label = () => t(stop ? 'stop' : 'send');
  nameControl(button(), label);
}
