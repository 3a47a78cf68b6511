// Quick dispatch: commands to one agent after another, with the keyboard alone.
import { fill, h } from '../../shared/h.ts';
import { isComposing } from '../../shared/keys.ts';
import { avatarEl, FACES } from '../card-parts/faces.ts';
import { statusWord } from '../card-parts/status-line.ts';
import { focusBack } from '../chrome/focus-back.ts';
import { isLayerOpen, leaveLayers } from '../chrome/layers.ts';
import { deptLabel, roleOf, sayName } from '../live-model/agent-words.ts';
import type { Agent } from '../live-model/records.ts';
import { bucketOf } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, isManager, managerAgent, S } from '../live-model/store.ts';
import { takeMessageId } from '../missions/returned-messages.ts';
import { sendCommand } from '../missions/sending.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { clamp, normName, shortName } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { ACTS, actsChanged, actsLoad, storedActions } from './common-actions.ts';
import { closeCmd, openCmd } from './command-box.ts';
import { findManager } from './conversation.ts';
import type { ReadyAction } from './outgoing.ts';
import { draftActs, draftBack, keepDraft, putBack, saveDraft } from './drafts.ts';

type PalRow =
  { kind: 'agent'; agent: Agent } | { kind: 'mgr' } | { kind: 'act'; action: ReadyAction } | FurtherRow;

/** A row that another feature adds to the list of agents. `open` gets what the owner has typed. */
interface FurtherRow {
  kind: 'more';
  icon: string;
  label: string;
  open(typed: string): void;
}

/** The rows that other features have added. They are listed after the agents; the demo leaves them out. */
export const furtherRows: FurtherRow[] = [];

const PAL = {
  open: false,
  agentId: '',
  /** The index of the marked row. Once an agent is chosen, -1 stands for the owner's own text. */
  idx: 0,
  rows: [] as PalRow[],
  /**
   * The chosen agent's actions as first shown. Actions that the platform sends later don't replace them: another action
   * could move under the pointer just before a click.
   */
  acts: [] as ReadyAction[],
  note: '',
  mgrBusy: false,
  back: null as Element | null,
};
const MOST_AGENTS = 40;

const who = h('span.pal-who', { hidden: true });
const ta = h('textarea', {
  rows: 1,
  dir: 'auto',
  role: 'combobox',
  autocomplete: 'off',
  spellcheck: 'false',
  'aria-controls': 'palList',
  'aria-expanded': 'true',
});
const list = h('.pal-list', { id: 'palList', role: 'listbox' });
const noteLine = h('span', { role: 'status' });
const keyHints = h('small');
const pal = h('dialog.pal', h('.pal-top', ico('search'), who, ta), list, h('footer', noteLine, keyHints));

export const isPalOpen = () => PAL.open;

export function palBuild() {
  pal.ariaLabel = ta.ariaLabel = list.ariaLabel = t('palTitle');
  document.body.append(pal);
  ta.oninput = () => {
    PAL.note = '';
    PAL.idx = PAL.agentId ? -1 : 0;
    if (PAL.agentId) keepTyped();
    palPaint();
  };
  ta.onkeydown = palKey;
  pal.addEventListener('cancel', (event) => event.preventDefault()); // `palKey` handles Escape, one step back at a time
  pal.addEventListener('pointerdown', ({ target }) => target === pal && palClose());
  list.addEventListener('pointermove', (event) => select(rowAt(event), false));
  list.addEventListener('click', (event) => {
    select(rowAt(event), false);
    void palGo();
  });
  actsChanged.add((agentId) => agentId === PAL.agentId && palPaint());
  draftBack.add((message) => {
    if (message.agentId !== PAL.agentId) return;
    putBack(ta, message);
    palPaint();
  });
}

function rowAt({ target }: Event) {
  const row = (target as Element).closest('[role=option]');
  return row ? [...list.children].indexOf(row) : PAL.idx;
}

export function palOpen(seed = '') {
  if (!S.ready || PAL.open) return;
  leaveLayers('linking', 'menu');
  if ((['whatsapp', 'new-agent', 'viewer'] as const).some(isLayerOpen)) return;
  PAL.back = document.activeElement;
  closeCmd();
  Object.assign(PAL, { open: true, note: '' });
  pal.showModal();
  palPick('', seed);
}

export function palClose() {
  if (!PAL.open) return;
  if (PAL.agentId) keepTyped();
  Object.assign(PAL, { open: false, agentId: '' });
  pal.close();
  focusBack(PAL.back);
}

const keepTyped = () => saveDraft(PAL.agentId, ta.value, draftActs.get(PAL.agentId));

/** Chooses the agent to write to. An empty id returns to the list of agents. */
export function palPick(agentId: string, seed?: string) {
  if (PAL.agentId && PAL.agentId !== agentId) keepTyped();
  PAL.mgrBusy = ta.readOnly = false;
  PAL.agentId = agentId;
  PAL.acts = [];
  PAL.idx = agentId ? -1 : 0;
  ta.value = seed ?? S.drafts.get(agentId) ?? '';
  palPaint();
  if (agentId) void actsLoad(agentId);
  ta.focus({ preventScroll: true });
  ta.setSelectionRange(ta.value.length, ta.value.length);
}

function palAgents(): PalRow[] {
  const words = normName(ta.value).split(' ').filter(Boolean);
  const holdsAll = (text: string) => words.every((word) => text.includes(word));
  const textOf = (agent: Agent) =>
    normName([roleOf(agent), agent.name, deptLabel(agent), agent.description].join(' '));
  const beginsWith = (agent: Agent) =>
    !words[0] || [roleOf(agent), agent.name].some((text) => normName(text).startsWith(words[0]!));
  const commandedAt = ({ id }: Agent) => S.lastMission.get(id)?.at ?? 0;
  const agents = S.vis
    .filter((agent) => agent.status !== 'archived' && holdsAll(textOf(agent)))
    .sort(
      (one, other) =>
        Number(beginsWith(other)) - Number(beginsWith(one)) || commandedAt(other) - commandedAt(one),
    )
    .slice(0, MOST_AGENTS)
    .map((agent): PalRow => ({ kind: 'agent', agent }));
  if (convLocal()) return agents;
  const manager = managerAgent();
  const ofManager = normName([t('mgr'), manager?.name, manager?.role].join(' '));
  return [...agents, ...(holdsAll(ofManager) ? [{ kind: 'mgr' } as const] : []), ...furtherRows];
}

function palActs(agent: Agent): PalRow[] {
  const read = ACTS.get(agent.id)?.items ?? [];
  if (!PAL.acts.length) PAL.acts = (read.length ? read : storedActions(agent)).slice(0, 6);
  return PAL.acts.map((action) => ({ kind: 'act', action }));
}

function palPaint() {
  if (!PAL.open) return;
  const agent = S.byId.get(PAL.agentId);
  if (!agent) PAL.agentId = '';
  const drawn = agent ? `${agent.id} ${FACES.mode}` : '';
  if (who.dataset.drawn !== drawn) {
    who.dataset.drawn = drawn;
    fill(who, agent && [avatarEl(agent), h('b', sayName(agent))]);
    who.hidden = !agent;
  }
  const name = agent && (isManager(agent) ? t('mgr') : shortName(agent.name));
  ta.placeholder = name ? t('ph', { name }) : t('palPh');
  PAL.rows = agent ? palActs(agent) : palAgents();
  PAL.idx = clamp(PAL.idx, agent ? -1 : 0, Math.max(0, PAL.rows.length - 1));
  fill(list, PAL.rows.map(palRow));
  list.hidden = !PAL.rows.length;
  noteLine.textContent = PAL.note;
  keyHints.textContent = t(agent ? 'palKeysMsg' : 'palKeysPick');
  palMark(false);
  ta.style.blockSize = 'auto';
  ta.style.blockSize = `${clamp(ta.scrollHeight, 28, 150)}px`;
}

function palRow(row: PalRow, index: number) {
  const option = (props: Record<string, unknown>, ...children: Parameters<typeof h>[2][]) =>
    h('.pal-row', { id: `palOpt${index}`, role: 'option', ...props }, ...children);
  const lines = (first: string, second = '') =>
    h('span.lines', h('b', { dir: 'auto' }, first), second && h('small', { dir: 'auto' }, second));
  switch (row.kind) {
    case 'agent': {
      const { agent } = row;
      const role = roleOf(agent);
      const status = statusOf(agentKey(agent.id));
      return option(
        { class: agent.status === 'paused' ? 'paused' : '' },
        avatarEl(agent),
        lines(role || agent.name, role && shortName(agent.name)),
        h('small', { class: `b-${bucketOf(status)}` }, statusWord(status, agent)),
      );
    }
    case 'mgr':
      return option({}, ico('person'), lines(t('mgr'), t('mgrHint')));
    case 'act':
      return option({ title: row.action.prompt }, ico('send'), lines(row.action.label, row.action.prompt));
    case 'more':
      return option({}, ico(row.icon), lines(row.label, ta.value.trim()));
  }
}

function select(index: number, scroll = true) {
  if (index === PAL.idx) return;
  PAL.idx = index;
  palMark(scroll);
}

function palMark(scroll: boolean) {
  [...list.children].forEach((row, at) => (row.ariaSelected = String(at === PAL.idx)));
  const marked = list.children[PAL.idx];
  if (marked) ta.setAttribute('aria-activedescendant', marked.id);
  else ta.removeAttribute('aria-activedescendant');
  if (scroll) marked?.scrollIntoView({ block: 'nearest' });
}

async function palGo() {
  const row = PAL.rows[PAL.idx];
  if (!row) return;
  if (row.kind === 'agent') {
    if (row.agent.status !== 'paused') return palPick(row.agent.id);
    palClose();
    return openCmd(row.agent.id, { keyboard: true }); // the command box can turn the agent on
  }
  if (row.kind === 'mgr') return palManager();
  if (row.kind === 'act') return palSend([row.action.prompt, ta.value.trim()].filter(Boolean).join('\n\n'));
  const typed = ta.value.trim();
  palClose();
  row.open(typed);
}

async function palManager() {
  const known = managerAgent();
  if (known) return palPick(known.id);
  if (PAL.mgrBusy) return;
  PAL.mgrBusy = ta.readOnly = true;
  ta.value = '';
  ta.placeholder = `${t('mgr')}...`;
  const manager = await findManager();
  if (!PAL.mgrBusy) return; // the owner has chosen another agent meanwhile
  PAL.mgrBusy = ta.readOnly = false;
  if (!PAL.open) return;
  if (manager) palPick(manager.id);
  else palPaint();
}

/** Sends the text. The next agent can be chosen at once; a note appears when the platform has accepted the command. */
function palSend(text: string) {
  const agent = S.byId.get(PAL.agentId);
  const body = text.trim();
  if (!agent || !body) return;
  const { id } = agent;
  const message = takeMessageId(id);
  ta.value = '';
  S.drafts.delete(id);
  palPick('');
  void sendCommand(id, body, true, { id: message }).then((sent) => {
    if (sent !== true) {
      if (sent.error) toast(sent.error);
      return keepDraft(id, message, body);
    }
    PAL.note = t('palSent', { name: sayName(agent) });
    if (PAL.open) noteLine.textContent = PAL.note;
  });
}

function palKey(event: KeyboardEvent) {
  if (isComposing(event)) return;
  if (!handled(event)) return;
  event.preventDefault();
  event.stopPropagation();
}

function handled({ key, shiftKey }: KeyboardEvent): boolean {
  const { agentId, rows, idx } = PAL;
  if (key === 'Escape') {
    if (agentId) palPick('');
    else palClose();
  } else if (key === 'ArrowDown' || key === 'ArrowUp') {
    if (!rows.length || (agentId && ta.value.includes('\n'))) return false;
    const first = agentId ? -1 : 0;
    const count = rows.length - first;
    select(((idx - first + (key === 'ArrowDown' ? 1 : -1) + count) % count) + first);
  } else if (key === 'Enter') {
    if (shiftKey) return !agentId;
    if (agentId && idx < 0) palSend(ta.value);
    else void palGo();
  } else if (key === 'Tab') {
    if (!agentId && !shiftKey) void palGo();
  } else if (key === 'Backspace' && agentId && !ta.value) {
    palPick('');
  } else {
    return false;
  }
  return true;
}
