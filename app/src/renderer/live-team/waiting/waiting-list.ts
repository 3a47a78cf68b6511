// "Waiting for you": approvals, questions, requests that stopped before they were done, work that is on hold because
// the credits ran out, and unread answers.
import { $ } from '../../shared/element.ts';
import { fill, h, nodesOf, type Child } from '../../shared/h.ts';
import { secondClick } from '../../controls/second-click.ts';
import { steadyRows } from '../../shared/steady-rows.ts';
import { noteFocus } from '../../shared/replace-rows.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { avatarEl, looksOf } from '../card-parts/faces.ts';
import { waitWords } from '../card-parts/status-line.ts';
import { focusBack } from '../chrome/focus-back.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { joinLayers, leaveLayers } from '../chrome/layers.ts';
import { forAgent, sayName } from '../live-model/agent-words.ts';
import { schedOps } from '../live-model/polling.ts';
import type { Agent } from '../live-model/records.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, isOff, S } from '../live-model/store.ts';
import { UNR, type Unread } from '../live-model/unread.ts';
import { matterOf, waitItems, type WaitItem } from '../live-model/wait-items.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { api, failureBehind } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { clamp, enc } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { RTL } from '../words/language.ts';
import { tellTimes, timeSince } from '../words/relative-time.ts';
import { t } from '../words/words.ts';
import { convOpen } from '../writing/conversation.ts';
import {
  approvalsChanged,
  decideApproval,
  isDeciding,
  readApprovals,
  stillPending,
  type Approval,
} from './approvals.ts';

const MOST_APPROVALS = 30;

const WAIT = {
  open: false,
  approvals: [] as Approval[],
  /** When the approvals were last read; 0 before the first time. */
  at: 0,
  busy: false,
  /** True if the list was opened during a read. The answer may be outdated by then, so the list is read again. */
  again: false,
  failed: false,
  /** `dropping`: items that are being removed. `dropped`: items that have been removed. */
  dropping: new Set<string>(),
  dropped: new Set<string>(),
  back: null as Element | null,
};

const count = h('span.count', { hidden: true });
const button = h('button.wait-btn', { type: 'button', 'aria-expanded': 'false' });
const list = h('.wait-rows');
const panel = h('.wait-list', { role: 'dialog', hidden: true });
const draw = whenDifferent();
const places = steadyRows(list, drawRows);

export function waitButton() {
  button.title = t('wt_hint');
  fill(button, ico('inbox'), h('span.lb', t('wt_btn')), count);
  button.onclick = () => (WAIT.open ? waitClose(true) : waitOpen());
  fill(
    panel,
    h(
      'header.sheet-head',
      h('h2', t('wt_btn')),
      iconButton('close', t('close'), () => waitClose(true)),
    ),
    list,
  );
  panel.ariaLabel = t('wt_btn');
  $('stage').append(panel);
  joinLayers('waiting', {
    isOpen: () => WAIT.open,
    close: () => waitClose(true),
    leave: () => waitClose(),
    holdsKeys: true,
  });
  addEventListener('pointerdown', ({ target }) => {
    if (WAIT.open && !panel.contains(target as Node) && !button.contains(target as Node)) waitClose();
  });
  approvalsChanged.add(() => {
    WAIT.approvals = WAIT.approvals.filter(stillPending);
    waitPaint();
  });
  return button;
}

interface Entry extends WaitItem {
  agent: Agent;
}

/**
 * The agent's entries. If the agent asks about a command that the owner gave on this page, the question is included
 * even before the platform lists it.
 */
function entriesOf(agent: Agent): Entry[] {
  const items = waitItems(agent.id).filter(({ key }) => !WAIT.dropped.has(key));
  if (items.length || statusOf(agentKey(agent.id)) !== 'input')
    return items.map((item) => ({ ...item, agent }));
  const convId = S.lastMission.get(agent.id)?.convId ?? '';
  return [{ kind: 'ask', key: `l:${agent.id}`, taskId: '', convId, at: 0, words: '', agent }];
}

const entries = () => S.vis.filter((agent) => !isOff(agent) && !agent.meta.admin_disabled).flatMap(entriesOf);

const approvalsDue = () =>
  [...S.ops.values()].reduce((sum, { pending_approvals }) => sum + pending_approvals, 0);

export async function waitLoad(force = false) {
  if (convLocal()) return;
  if (WAIT.busy) {
    WAIT.again ||= force;
    return;
  }
  const rest = WAIT.open ? 20_000 : 60_000;
  if (!force && ((!approvalsDue() && !WAIT.approvals.length) || Date.now() - WAIT.at < rest)) return;
  WAIT.busy = true;
  WAIT.again = false;
  try {
    WAIT.approvals = readApprovals(await Live.approvals(60));
    WAIT.at = Date.now();
    WAIT.failed = false;
  } catch {
    WAIT.failed = true;
  }
  WAIT.busy = false;
  waitPaint();
  if (WAIT.again) await waitLoad(true);
}

function waitOpen() {
  leaveLayers('linking', 'menu', 'command-box');
  WAIT.back = document.activeElement;
  WAIT.open = true;
  panel.hidden = false;
  button.ariaExpanded = 'true';
  const stage = $('stage');
  const below = button.getBoundingClientRect().bottom - stage.getBoundingClientRect().top;
  panel.style.insetBlockStart = `${Math.round(below + 8)}px`;
  const [room, at] = [stage.getBoundingClientRect(), button.getBoundingClientRect()];
  const start = RTL ? room.right - at.right : at.left - room.left;
  panel.style.insetInlineStart = `${clamp(start - 60, 12, room.width - panel.offsetWidth - 12)}px`;
  waitPaint();
  void waitLoad(true);
  focusFirst();
}

const focusFirst = () =>
  (list.querySelector<HTMLElement>('button, a') ?? panel.querySelector('button'))?.focus({
    preventScroll: true,
  });

function waitClose(giveFocusBack = false) {
  if (!WAIT.open) return;
  WAIT.open = false;
  panel.hidden = true;
  button.ariaExpanded = 'false';
  if (giveFocusBack && !focusBack(WAIT.back)) focusBack(button);
}

export function waitPaint() {
  const n = WAIT.approvals.length + entries().length + UNR.list.size;
  if (count.textContent !== String(n)) count.textContent = String(n);
  if (count.hidden !== !n) count.hidden = !n;
  const label = t('wt_btn') + (n ? ` (${n})` : '');
  if (button.ariaLabel !== label) button.ariaLabel = label;
  if (WAIT.open) places.draw();
}

function drawRows() {
  const rows = entries();
  const unread = [...UNR.list.values()].sort((one, other) => other.at - one.at);
  const facts = [
    WAIT.approvals.map((one) => [one, isDeciding(one), looksOf(S.byId.get(one.agentId))]),
    rows.map(({ agent, ...item }) => [item, WAIT.dropping.has(item.key), looksOf(agent)]),
    unread.map((one) => [one, looksOf(S.byId.get(one.agentId))]),
    WAIT.failed,
    WAIT.at > 0,
    places.isHeld(),
  ];
  draw(facts, () => {
    const focusAgain = noteFocus(list, 'button, a', 'key');
    const now = nodesOf([
      section(t('wt_aps'), WAIT.approvals.slice(0, MOST_APPROVALS).map(approvalRow), moreApprovals()),
      section(t('wt_asks'), rows.map(entryRow)),
      section(t('wt_new'), unread.map(unreadRow)),
      WAIT.failed ? failure() : count.hidden && h('p.muted', t(WAIT.at ? 'wt_empty' : 'wt_loading')),
    ]);
    fill(list, places.rowsFor(list, now as HTMLElement[]));
    focusAgain();
  });
  tellTimes(list);
}

const failure = () =>
  h(
    'p.muted',
    t('wt_readFail'),
    ' ',
    h('button', { type: 'button', onclick: () => waitLoad(true) }, t('retry')),
  );

const section = (title: string, rows: HTMLElement[], more: Child = null) =>
  rows.length > 0 && [h('h3', { dataset: { id: title } }, title), rows, more];

const row = (id: string, agent: Agent | undefined, text: Child, kind: string, ...foot: Child[]) =>
  h(
    `.wait-row.${kind}`,
    { dataset: { id, namedRow: '' } },
    agent ? avatarEl(agent) : ico('person'),
    h(
      '.lines',
      agent && h('b', { dir: 'auto', 'data-row-name': '' }, sayName(agent)),
      h('p', { 'data-row-name': '' }, text),
      h('.wait-acts', ...foot),
    ),
  );

/** A link to the platform's site, which the app opens in the browser. */
const elsewhere = (path: string, words: string) =>
  h('a', { href: path, target: '_blank', rel: 'noopener' }, words);

export function approvalActs(approval: Approval): Child[] {
  const { id, agentId } = approval;
  if (approval.elsewhere) return [elsewhere(`/agents?agent=${enc(agentId)}`, t('c_apElse'))];
  const act = (name: string, word: 'c_approve' | 'c_reject', yes: boolean) =>
    h(
      `button.${name}` as 'button',
      {
        type: 'button',
        dataset: { key: `${name} ${id}` },
        disabled: isDeciding(approval),
        onclick: () => decideApproval(approval, yes),
      },
      t(word),
    );
  return [act('primary', 'c_approve', true), act('plain', 'c_reject', false)];
}

const approvalRow = (approval: Approval) =>
  row(
    approval.id,
    S.byId.get(approval.agentId),
    approval.words || t('c_apAsk'),
    'ap',
    approvalActs(approval),
  );

function moreApprovals() {
  const n = WAIT.approvals.length - MOST_APPROVALS;
  return n > 0 && elsewhere('/agents', t('c_apMore', { n }));
}

function entryRow(entry: Entry) {
  const { agent, kind, at, words, key, taskId, convId } = entry;
  const line = forAgent(agent, t(waitWords[kind]));
  const go = () => {
    waitClose();
    convOpen(agent.id, convId, { focus: kind === 'ask' });
  };
  const open = h(
    `button.${kind === 'ask' ? 'primary' : 'plain'}` as 'button',
    { type: 'button', dataset: { key: `go ${key}` }, onclick: go },
    t(kind === 'ask' ? 'wt_answer' : 'wt_toConv'),
  );
  return row(
    // several agents may have entries about the same conversation, so the key also contains the agent's id
    `${agent.id} ${matterOf(entry)}`,
    agent,
    [[words, line].filter(Boolean).join('\n'), at > 0 && [' · ', timeSince(at)]],
    'ask',
    kind === 'credits' ? elsewhere('/upgrade', t('wt_addCredits')) : open,
    taskId && kind !== 'credits' && dropButton(entry),
  );
}

/** The button "Not needed", which deletes the agent's waiting task on the platform after a second press. */
function dropButton(entry: Entry) {
  const { key } = entry;
  const drop = h(
    'button',
    { type: 'button', dataset: { key: `drop ${key}` }, disabled: WAIT.dropping.has(key) },
    t('wt_drop'),
  );
  const second = secondClick(drop, (isArmed) => (drop.textContent = t(isArmed ? 'wt_dropSure' : 'wt_drop')));
  drop.onclick = (click) => second.confirms(click) && waitDrop(entry);
  return drop;
}

async function waitDrop({ key, taskId, agent }: Entry) {
  WAIT.dropping.add(key);
  waitPaint();
  try {
    const path = `/api/agents/${enc(agent.id)}/tasks/${enc(taskId)}`;
    await api(path, { method: 'DELETE', timeout: 30_000 });
    WAIT.dropped.add(key);
    schedOps(0);
  } catch (failed) {
    const words = failureBehind(failed, (detail) => t('ag_fail', { detail }));
    if (words) toast(words);
  }
  WAIT.dropping.delete(key);
  waitPaint();
}

function unreadRow({ agentId, convId, at, title }: Unread) {
  const view = () => {
    waitClose();
    convOpen(agentId, convId);
  };
  const text = [title, title && ' · ', timeSince(at)];
  const open = h('button', { type: 'button', dataset: { key: `view ${convId}` }, onclick: view }, t('view'));
  return row(convId, S.byId.get(agentId), text, 'new', open);
}
