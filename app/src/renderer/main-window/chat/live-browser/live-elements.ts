// The elements of the live view, and what the owner's clicks and key presses on them do.
import { PAGE_KEYS, type BrowserInputAction } from '../../../../shared/records/agent.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { el, withId } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { localize, nameField } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';
import { frameToPage } from './picture-to-page.ts';
import type { BrowserControl } from './browser-control.ts';

export type LiveElements = ReturnType<typeof makeLiveElements>;

export function makeLiveElements(
  control: BrowserControl,
  on: { toggleControl(): Promise<void>; close(): unknown },
) {
  const lane = withId('live-lane', el('span', 'name'));
  const status = Object.assign(el('span', 'sub'), { id: 'live-status', role: 'status' });
  const words = el('div', 'meta');
  words.append(lane, status);

  const close = iconButton('close', () => t('live_close'), on.close);
  const head = el('header');
  head.append(iconEl('globe', 16), words, withId('btn-live-close', close));

  const frame = makeFrame(control);
  const note = withId('live-note', el('p', 'empty'));
  const age = withId('live-age', el('span'));
  const stage = el('div', 'live-stage');
  stage.append(frame, note, age);

  const takeover = busyButton('', '', on.toggleControl);
  takeover.id = 'btn-takeover';
  const keys = makeTypingBox(control.sendLiveInput);
  frame.addEventListener('click', () => keys.focus());
  const view = withId('live-browse', el('section', 'hidden'));
  view.append(head, stage, takeover, keys);
  return { view, lane, status, age, takeover, frame, note, keys };
}

function makeFrame({ isHeld, sendLiveInput }: BrowserControl) {
  const frame = Object.assign(el('img'), { id: 'live-frame', draggable: false });
  frame.onclick = (pointer) => {
    const size = { width: frame.naturalWidth, height: frame.naturalHeight };
    const point = frameToPage(pointer, frame.getBoundingClientRect(), size);
    if (point) sendLiveInput({ type: 'click', ...point });
  };
  frame.onwheel = (turn) => {
    if (!isHeld()) return;
    turn.preventDefault();
    sendLiveInput({ type: 'scroll', direction: turn.deltaY > 0 ? 'down' : 'up' });
  };
  return localize(frame, () => t('live_picture'), 'alt');
}

function makeTypingBox(send: (action: BrowserInputAction) => void) {
  const box = Object.assign(el('input'), {
    id: 'live-keys',
    autocomplete: 'off',
    spellcheck: false,
    dir: 'auto',
  });
  box.onkeydown = (event) => {
    const key = PAGE_KEYS.find((known) => known === event.key);
    const leavesBox = key === 'Tab' && event.shiftKey;
    if (!key || leavesBox || isComposing(event) || (key === 'Backspace' && box.value)) return;
    event.preventDefault();
    event.stopPropagation();
    if (key === 'Enter' && box.value) {
      send({ type: 'type', text: box.value });
      box.value = '';
    }
    send({ type: 'key', key });
  };
  return nameField(box, () => t('live_type_here'));
}
