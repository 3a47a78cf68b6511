// The small box beside an agent's card, to write one command.
import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { isComposing } from '../../shared/keys.ts';
import { avatarEl, facesChanged } from '../card-parts/faces.ts';
import { statusWord } from '../card-parts/status-line.ts';
import { settingsButton } from '../agent-settings/index.ts';
import { connLoad, connNames, connectionsRead } from '../live-model/agent-connections.ts';
import { roleOf } from '../live-model/agent-words.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, isManager, isOff, S } from '../live-model/store.ts';
import { convLookup } from '../missions/conversation-lookup.ts';
import { convLocal, DEMO } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { clamp, shortName } from '../page/text.ts';
import { RTL } from '../words/language.ts';
import { waButton } from '../whatsapp/index.ts';
import { t } from '../words/words.ts';
import { offSwitch } from './agent-status.ts';
import { boxPlace, type Anchor } from './box-place.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { leaveLayers } from '../chrome/layers.ts';
import { ACTS, actsChanged, actsList, actsLoad } from './common-actions.ts';
import type { ReadyAction } from './outgoing.ts';
import { canConverse, convOpen, selectAgent } from './conversation.ts';
import { draftActs, saveDraft } from './drafts.ts';
import { convSubmit } from './submit.ts';
import { voxCancel } from './voice-message.ts';
import { agentInPanel, boxOn, makeWritingBox, type WritingBox } from './writing-box.ts';

const CB = {
  open: false,
  agentId: '',
  /** True if the command continues the agent's last conversation. */
  useConv: true,
  kbd: false,
  /** True if the box has to move, which it does only after the pointer has left it. */
  late: false,
};

interface Surroundings {
  anchorOf(agentId: string): Anchor | undefined;
  focusCard(agentId: string): void;
  reveal(agentId: string): void;
  /** True in a narrow window, where the box is a sheet at the bottom. */
  isSheet(): boolean;
}

let surroundings: Surroundings;
let box: WritingBox;
let settings: HTMLElement;

const face = h('span.cb-face');
const nameLine = h('b', { dir: 'auto' });
const roleLine = h('small');
const ta = h('textarea', { rows: 3, dir: 'auto', enterkeyhint: 'send' });
const send = h('button.primary', { type: 'button', onclick: () => doSend() });
const acts = h('.cb-acts', { hidden: true });
const continues = h('p.cb-conv', { hidden: true });
const problem = h('.cb-err', { role: 'alert', hidden: true });

const connections = h('p.cb-conn', { hidden: true });

export const isCmdOpen = () => CB.open;
export const cmdText = () => (CB.open ? ta.value : '');

export function buildCmd(around: Surroundings) {
  surroundings = around;
  settings = settingsButton(() => CB.agentId);
  fill(send, ico('send'), t('send'));
  const act = (word: 'c_view' | 'newConv', run: () => void) =>
    h('button.ghost', { type: 'button', onclick: run }, t(word));
  fill(
    continues,
    t('continues'),
    canConverse() &&
      act('c_view', () => {
        const { agentId } = CB;
        closeCmd();
        convOpen(agentId, S.conv.get(agentId), { focus: true });
      }),
    act('newConv', () => {
      CB.useConv = false;
      paintConversation();
      ta.focus();
    }),
  );
  const el = $('cmd');
  const agent = () => S.byId.get(CB.agentId);
  box = makeWritingBox({
    el,
    ta,
    who: () => CB.agentId,
    placeholder: () => t('ph', { name: shortName(agent()?.name) }),
    label: () => t('cmdLabel', { name: agent()?.name ?? '' }),
    painted: positionCmd,
  });
  fill(
    el,
    h(
      'header',
      face,
      h('span', nameLine, roleLine),
      settings,
      iconButton('close', t('close'), () => closeCmd()),
    ),
    connections,
    box.chips,
    ta,
    h('footer', h('small', t('hint')), box.tools, send),
    problem,
    acts,
    h(
      '.cb-foot',
      continues,
      waButton(() => CB.agentId),
    ),
    DEMO && h('p.muted', t('demoNote')),
  );
  ta.oninput = () => {
    autoGrow();
    saveDraft(CB.agentId, ta.value, box.act);
  };
  ta.onkeydown = (event) => {
    if (isComposing(event)) return;
    if (event.key === 'Enter' && !event.shiftKey) doSend();
    else if (event.key === 'Escape') closeCmd();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  el.onpointerleave = () => CB.late && positionCmd();
  connectionsRead.add(() => CB.open && paintConnections());
  actsChanged.add((agentId) => agentId === CB.agentId && paintActs());
  facesChanged.add(() => CB.open && fill(face, avatarEl(S.byId.get(CB.agentId))));
  closeOnPressOutside();
  followKeyboard();
}

/** Keeps the command box and the conversation, at the bottom of a narrow window, above a phone's on-screen keyboard. */
function followKeyboard() {
  const seen = globalThis.visualViewport;
  const follow = () => {
    const covered =
      seen!.scale > 1 ? 0 : Math.max(0, Math.floor(innerHeight - seen!.height - seen!.offsetTop));
    document.documentElement.style.setProperty('--kb', `${covered}px`);
  };
  for (const change of ['resize', 'scroll']) seen?.addEventListener(change, follow);
}

/** Closes the box when the owner presses on empty space, unless the press becomes a drag. */
function closeOnPressOutside() {
  const own = '#cmd, .wc, .node, #toolbar, #zoom, #hdr, #toasts, #result, dialog';
  let began: { x: number; y: number } | undefined;
  document.addEventListener('pointerdown', ({ target, clientX: x, clientY: y }) => {
    began = CB.open && !surroundings.isSheet() && !(target as Element).closest(own) ? { x, y } : undefined;
  });
  document.addEventListener('pointerup', ({ clientX, clientY }) => {
    if (began && Math.hypot(clientX - began.x, clientY - began.y) <= 6) closeCmd();
    began = undefined;
  });
}

function takeDraft() {
  ta.value = S.drafts.get(CB.agentId) ?? '';
  box.act = draftActs.get(CB.agentId);
}

export function openCmd(agentId: string, { keyboard = false } = {}) {
  const agent = S.byId.get(agentId);
  if (!agent) return;
  leaveLayers('linking', 'menu', 'task-picker');
  const other = boxOn(agentId);
  if (other && other !== box) return other.focus(); // the agent's conversation is open already
  if (CB.agentId !== agentId) voxCancel(box);
  if (CB.open) saveDraft(CB.agentId, ta.value, box.act);
  Object.assign(CB, {
    open: true,
    agentId,
    useConv: true,
    kbd: keyboard,
    late: false,
  });
  selectAgent(agentId);

  const role = roleOf(agent);
  const isHere = () => CB.open && CB.agentId === agentId;
  const off = isOff(agent);
  fill(face, avatarEl(agent));
  nameLine.textContent = role || agent.name;
  const status = statusWord(statusOf(agentKey(agentId)), agent);
  roleLine.textContent = [role && shortName(agent.name), status].filter(Boolean).join(' · ');
  takeDraft();
  ta.disabled = send.disabled = off;
  problem.hidden = !off;
  fill(problem, off && offSwitch(agent, () => isHere() && openCmd(agentId)));

  const el = $('cmd');
  el.ariaLabel = t('cmdLabel', { name: agent.name });
  el.hidden = false;
  const isSheet = settleSheet();
  box.paint();
  settings.hidden = isManager(agent) || convLocal();
  paintConnections();
  void connLoad();
  paintConversation();
  void convLookup(agentId).then(() => isHere() && paintConversation());
  void actsLoad(agentId);
  surroundings.reveal(agentId);
  autoGrow();
  positionCmd();
  setTimeout(
    () => {
      if (!isHere()) return;
      if (off) return problem.querySelector('input')?.focus({ preventScroll: true });
      ta.focus({ preventScroll: true });
      ta.setSelectionRange(ta.value.length, ta.value.length);
    },
    isSheet ? 60 : 10,
  );
}

export function closeCmd(sent = false) {
  if (!CB.open) return;
  const { agentId, kbd } = CB;
  const el = $('cmd');
  const hadFocus = el.contains(document.activeElement) || document.activeElement === document.body;
  if (!sent) saveDraft(agentId, ta.value, box.act);
  voxCancel(box);
  Object.assign(CB, { open: false, agentId: '' });
  el.hidden = true;
  $('scrim').hidden = true;
  selectAgent(agentInPanel());
  if (kbd || hadFocus) surroundings.focusCard(agentId);
}

/** Shows the box as a sheet at the bottom if the window is narrow now, else beside the card. */
function settleSheet() {
  const isSheet = surroundings.isSheet();
  $('cmd').classList.toggle('sheet', isSheet);
  $('scrim').hidden = !isSheet;
  return isSheet;
}

export function positionCmd() {
  if (!CB.open || settleSheet()) return;
  CB.late = false;
  const el = $('cmd');
  const stage = $('stage');
  const anchor = surroundings.anchorOf(CB.agentId);
  if (!anchor) return;
  const toolbar = $('toolbar');
  const { x, y } = boxPlace(
    anchor,
    { width: el.offsetWidth || 372, height: el.offsetHeight || 210 },
    {
      width: stage.clientWidth,
      height: stage.clientHeight,
      top: toolbar.offsetTop + toolbar.offsetHeight + 12,
      rtl: RTL,
    },
  );
  el.style.translate = `${x}px ${y}px`;
}

/**
 * Places the box again after content has loaded late. While the pointer is on the box, the box moves only if its lower
 * end is out of sight.
 */
function placeLate() {
  const el = $('cmd');
  const hasRoom = el.getBoundingClientRect().bottom <= $('stage').getBoundingClientRect().bottom - 8;
  if (CB.open && el.matches(':hover') && hasRoom) CB.late = true;
  else positionCmd();
}

function autoGrow() {
  ta.style.blockSize = 'auto';
  ta.style.blockSize = `${clamp(ta.scrollHeight + 2, 84, 200)}px`;
}

function paintConversation() {
  const hidden = convLocal() || !CB.useConv || !S.conv.has(CB.agentId);
  if (continues.hidden === hidden) return;
  continues.hidden = hidden;
  positionCmd();
}

function paintConnections() {
  const names = connNames(CB.agentId);
  const more = names.length > 4 ? ` +${names.length - 4}` : '';
  connections.hidden = !names.length;
  connections.textContent = t('cn_line', { list: names.slice(0, 4).join(' · ') + more });
  placeLate();
}

function paintActs() {
  const { agentId } = CB;
  const entry = ACTS.get(agentId);
  acts.hidden = !entry || (!entry.busy && !entry.items.length);
  if (entry && !acts.hidden) {
    const refresh = iconButton('replay', t('actsRefresh'), () => actsLoad(agentId, true));
    fill(
      acts,
      h('header', h('small', t('actsTitle')), !entry.busy && !convLocal() && refresh),
      actsList(agentId, entry, (action) => box.choose(isChosen(action) ? undefined : action)),
    );
  }
  placeLate();
}

const isChosen = ({ label }: ReadyAction) => box.act?.label === label;

function doSend() {
  const { agentId, useConv } = CB;
  const agent = S.byId.get(agentId);
  if (!agent || isOff(agent) || !convSubmit(agentId, { text: ta.value, act: box.act }, useConv)) return;
  ta.value = '';
  saveDraft(agentId, '');
  closeCmd(true);
}

/** Types a text into the open box, for the demo. */
export function typeIntoCmd(text: string) {
  if (!CB.open) return;
  ta.value = text;
  autoGrow();
}

export const pressSend = () => CB.open && send.classList.add('pressed');
export const emptyCmd = () => {
  ta.value = '';
  send.classList.remove('pressed');
};
