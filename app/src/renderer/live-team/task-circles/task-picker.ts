// Opens when the owner has dragged a new task out of an agent's card, and asks what the agent should do: a ready
// action, or what the owner writes.
import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { isComposing } from '../../shared/keys.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { avatarEl } from '../card-parts/faces.ts';
import { focusBack } from '../chrome/focus-back.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { joinLayers, leaveLayers } from '../chrome/layers.ts';
import { roleOf } from '../live-model/agent-words.ts';
import { isOff, S } from '../live-model/store.ts';
import type { TaskSeed } from '../missions/missions.ts';
import { takeMessageId } from '../missions/returned-messages.ts';
import { sendCommandNow, sendCommandWhen, type Sent } from '../missions/sending.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { clamp, clip } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { F } from '../words/language.ts';
import { t } from '../words/words.ts';
import { ACTS, actsChanged, actsLoad } from '../writing/common-actions.ts';
import { draftActs, keepDraft, saveDraft } from '../writing/drafts.ts';
import { attBusy, attGoing, attNothing, attSent, type FileRecord } from '../writing/message-files.ts';
import { sayText } from '../../../shared/message-files.ts';
import { attLater, outgoing, type Outgoing, type ReadyAction } from '../writing/outgoing.ts';
import { voxCancel } from '../writing/voice-message.ts';
import { makeWritingBox, type WritingBox } from '../writing/writing-box.ts';
import { aimAt } from './aim.ts';
import { freeOffset, type Offset } from './places.ts';
import { taskIcon } from './task-icons.ts';

const PICK = {
  agentId: '',
  offset: { dx: 0, dy: 0 } as Offset,
  /** True if the owner has chosen the circle's place, false if the page has found it. */
  isChosen: false,
  idx: -1,
  rows: [] as ReadyAction[],
  /** What the list shows. Once it shows actions, the list isn't redrawn, so that no row changes under the pointer. */
  shown: '',
  back: null as Element | null,
};

const face = h('span.cb-face');
const name = h('b', { dir: 'auto' });
const list = h('.orb-list', { id: 'orbList', role: 'listbox' });
const ta = h('textarea', {
  rows: 1,
  dir: 'auto',
  maxLength: 4000,
  enterkeyhint: 'send',
  role: 'combobox',
  'aria-controls': 'orbList',
  'aria-expanded': 'true',
});
const el = h('section.task-picker', { role: 'dialog', hidden: true });
let box: WritingBox;

export const isPicking = () => PICK.agentId !== '';

export function buildPicker() {
  box = makeWritingBox({
    el,
    ta,
    who: () => PICK.agentId,
    placeholder: () => t('orb_other'),
    label: () => t('orb_other'),
    painted: () => {
      markChosen();
      place();
    },
  });
  el.ariaLabel = t('orb_pick');
  list.ariaLabel = t('actsTitle');
  const refresh = iconButton('replay', t('actsRefresh'), () => {
    Object.assign(PICK, { shown: '', idx: -1 });
    void actsLoad(PICK.agentId, true);
    box.focus();
  });
  refresh.hidden = convLocal();
  fill(
    el,
    h('header', face, h('span.lines', name, h('small', t('orb_pick'))), refresh),
    list,
    box.chips,
    ta,
    h('footer', box.tools, h('button.primary', { type: 'button', onclick: send }, ico('send'), t('send'))),
  );
  $('stage').append(el);
  ta.onkeydown = key;
  el.onkeydown = turnTab;
  ta.oninput = () => {
    saveDraft(PICK.agentId, ta.value, box.act);
    place();
  };
  actsChanged.add((agentId) => agentId === PICK.agentId && paint());
  addEventListener('pointerdown', ({ target }) => {
    if (isPicking() && !el.contains(target as Node)) closePicker();
  });
  joinLayers('task-picker', { isOpen: isPicking, close: () => closePicker(true), leave: closePicker });
}

const usual = (agentId: string): Offset => freeOffset(agentId) ?? { dx: F * 150, dy: 0 };

export function openPicker(agentId: string, chosen?: Offset) {
  const agent = S.byId.get(agentId);
  if (!agent || isOff(agent)) return aimAt(undefined);
  leaveLayers('command-box', 'menu', 'linking');
  const offset = chosen ?? usual(agentId);
  Object.assign(PICK, { agentId, offset, isChosen: chosen !== undefined, idx: -1, shown: '', rows: [] });
  PICK.back = document.activeElement;
  aimAt({ agentId, offset });
  fill(face, avatarEl(agent));
  name.textContent = roleOf(agent) || agent.name;
  ta.value = S.drafts.get(agentId) ?? '';
  box.act = draftActs.get(agentId);
  el.hidden = false;
  box.paint();
  paint();
  void actsLoad(agentId);
  box.focus();
}

export function closePicker(giveFocusBack = false) {
  if (!isPicking()) return;
  voxCancel(box);
  const { back } = PICK;
  PICK.agentId = '';
  box.act = undefined;
  el.hidden = true;
  aimAt(undefined);
  if (giveFocusBack) focusBack(back);
}

function paint() {
  if (!isPicking()) return;
  const entry = ACTS.get(PICK.agentId);
  const items = entry?.items ?? [];
  const shows = items.length
    ? `i:${items.map(({ label }) => label).join('\n')}`
    : !entry || entry.busy
      ? 'b'
      : 'e';
  if (PICK.shown.startsWith('i:') && PICK.shown !== shows) return;
  Object.assign(PICK, { shown: shows, rows: items });
  const rows = items.map((action, at) =>
    h(
      'button.orb-row',
      {
        type: 'button',
        id: `orbOpt${at}`,
        role: 'option',
        tabindex: '-1',
        title: action.prompt,
        onclick: () => choose(action),
        onpointermove: () => mark(at),
      },
      ico(taskIcon(action)),
      h('span', { dir: 'auto' }, action.label),
    ),
  );
  const waits = [1, 2, 3, 4].map(() => h('.orb-row.waits'));
  fill(list, rows.length ? rows : shows === 'b' ? waits : h('p.muted', t('orb_none')));
  mark(PICK.idx);
  markChosen();
  place();
}

function mark(idx: number) {
  PICK.idx = idx;
  [...list.children].forEach((row, at) => row.classList.toggle('marked', at === idx));
  const marked = PICK.rows[idx] && list.children[idx];
  if (marked) ta.setAttribute('aria-activedescendant', marked.id);
  else ta.removeAttribute('aria-activedescendant');
  marked?.scrollIntoView({ block: 'nearest' });
}

const markChosen = () =>
  [...list.children].forEach(
    (row, at) => (row.ariaSelected = String(PICK.rows[at]?.label === (box.act?.label ?? ''))),
  );

const choose = (action: ReadyAction) => box.choose(box.act?.label === action.label ? undefined : action);

function key(event: KeyboardEvent) {
  const { rows, idx } = PICK;
  if (isComposing(event)) return;
  if (event.key === 'Enter' && !event.shiftKey) send();
  else if (event.key === 'ArrowDown' && rows.length && !ta.value.includes('\n'))
    mark((idx + 1) % rows.length);
  else if (event.key === 'ArrowUp' && rows.length && !ta.value.includes('\n'))
    mark(idx <= 0 ? rows.length - 1 : idx - 1);
  else return;
  event.preventDefault();
  event.stopPropagation();
}

/** Keeps the Tab key inside the picker. */
function turnTab(event: KeyboardEvent) {
  const stops = [...el.querySelectorAll<HTMLElement>('button, textarea')].filter(
    (one) => one.tabIndex >= 0 && one.checkVisibility(),
  );
  const ends = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (event.key !== 'Tab' || document.activeElement !== ends[0]) return;
  event.preventDefault();
  ends[1]?.focus();
}

/** Places the picker beside the new circle, on the side away from the agent. */
function place() {
  if (!isPicking()) return;
  const stage = $('stage').getBoundingClientRect();
  const spot = document.querySelector('.orb-ghost')?.getBoundingClientRect();
  if (!spot) return;
  const [width, height] = [el.offsetWidth || 292, el.offsetHeight || 300];
  const gap = spot.width / 2 + 14;
  const x = spot.left + spot.width / 2 - stage.left;
  const sides = [x + gap, x - gap - width];
  if (PICK.offset.dx < 0) sides.reverse();
  const fits = (left: number) => left >= 12 && left + width <= stage.width - 12;
  const left = sides.find(fits) ?? sides[0]!;
  const top = spot.top + spot.height / 2 - stage.top - 48;
  const within = (at: number, room: number) => Math.round(clamp(at, 12, Math.max(12, room - 12)));
  el.style.translate = `${within(left, stage.width - width)}px ${within(top, stage.height - height)}px`;
}
export const placePicker = place;

function seedOf({ act, text }: Outgoing, { dx, dy }: Offset, isChosen: boolean): TaskSeed {
  const label = act?.label ?? clip(sayText(text), 60);
  return { label, icon: taskIcon(act ?? { label }), dx, dy, isChosen };
}

/** Sends the task in a conversation of its own, so that one agent's tasks run side by side. */
function send() {
  const { agentId, offset, isChosen, rows, idx } = PICK;
  const written = { text: ta.value, act: box.act };
  let id = '';
  if (attBusy(agentId)) {
    const later = attLater(agentId, written.text, written.act);
    if (!later) return;
    leave();
    toast(t('att_wait'));
    const ready = later.ready.then((message) => message && { ...message, seed: seedFor(message) });
    void settle(
      sendCommandWhen(agentId, { useConv: false, waitsForEarlier: false }, { ...later, id, ready }),
      later.files,
    );
    return;
  }
  const ready = outgoing(agentId, written.text, written.act);
  if (!ready.text) {
    if (rows[idx]) choose(rows[idx]);
    else attNothing(agentId);
    return;
  }
  attGoing(agentId, ready.files, true);
  leave();
  const { text, files, hint, written: typed } = ready;
  const options = { id, seed: seedFor(ready), files: ready, hint, typed };
  void settle(sendCommandNow(agentId, text, options), files);

  function leave() {
    id = takeMessageId(agentId);
    saveDraft(agentId, '');
    closePicker(true);
  }
  function seedFor(message: Outgoing) {
    return seedOf(message, offset, isChosen);
  }
  async function settle(sending: Promise<Sent>, files: FileRecord[]) {
    const hasWaited = ownerWaits({ inWindow: true });
    const sent = await sending;
    if (sent === true) return attSent(agentId, files);
    attGoing(agentId, files, false);
    if (sent.error) toast(sent.error);
    keepDraft(agentId, id, written.text, written.act);
    if (!isPicking() && hasWaited()) openPicker(agentId, isChosen ? offset : undefined);
  }
}
