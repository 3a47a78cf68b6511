// The messages between owner and agent. Unchanged rows are never rebuilt, so that the owner can read older messages
// undisturbed.
import { fill, h } from '../../shared/h.ts';
import { answerMedia, fileCards, openOnPlainClick } from '../deliverables/answer-files.ts';
import { ownPath } from '../deliverables/addresses.ts';
import { ownUrl } from '../deliverables/own-files.ts';
import { sayName } from '../live-model/agent-words.ts';
import type { Fields } from '../live-model/records.ts';
import { isWorkingSt } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey } from '../live-model/store.ts';
import { renderMd } from '../message-text/message-text.ts';
import { convLocal } from '../page/environment.ts';
import { str } from '../page/text.ts';
import { clockTime } from '../words/clock-time.ts';
import { t } from '../words/words.ts';
import { attSplit } from '../../../shared/message-files.ts';
import { sentChip } from '../writing/writing-box.ts';
import { panelAgent, panelMissions, panelWaiting, RS } from './panel-state.ts';
import { threadRows, type ThreadRow } from './thread-rows.ts';

const NEAR_END = 80;

export const body = h('.cv-body', { tabindex: '0', role: 'log', 'aria-live': 'polite' });
export const jump = h('button.cv-jump', { type: 'button', hidden: true });

let drawn = new Map<string, { sig: string; el: HTMLElement }>();
let shown = '';
let isFirst = true;
/** True if the owner has just written, so that the next paint scrolls to the end. */
let stick = false;
let newest: HTMLElement | undefined;
let atEnd = true;

export function buildThread() {
  jump.textContent = t('cv_jump');
  jump.onclick = () => {
    if (newest) scrollToRow(newest);
    jump.hidden = true;
  };
  body.addEventListener(
    'scroll',
    () => {
      atEnd = isNearEnd();
      if (atEnd) jump.hidden = true;
    },
    { passive: true },
  );
  // cards, steps and chips below change the height of the thread: scroll to the end again if the owner was there
  new ResizeObserver(() => atEnd && scrollToEnd()).observe(body);
}

export const stickToEnd = () => void (stick = true);

export function emptyThread() {
  [drawn, shown, isFirst, newest] = [new Map(), '', true, undefined];
  fill(body);
  jump.hidden = true;
}

const isNearEnd = () => body.scrollHeight - body.scrollTop - body.clientHeight < NEAR_END;

function localMessages(): Fields[] {
  return panelMissions().flatMap(({ id, at, texts, answer, interim }) => {
    const said = answer ?? interim;
    const time = (ms: number) => new Date(ms).toISOString();
    return [
      ...texts.map((content, index) => ({
        id: `${id}:u${index}`,
        role: 'user',
        content,
        created_at: time(at + index),
      })),
      ...(said
        ? [{ id: said.id, role: 'assistant', content: said.content, created_at: time(said.localAt) }]
        : []),
    ];
  });
}

/**
 * The rows to show: first the stored messages, then what the platform doesn't list yet, which is what the agent has
 * understood and the messages that are being sent.
 */
export function currentRows(): ThreadRow[] {
  const missions = panelMissions();
  const ended = missions.at(-1)?.result?.state ?? '';
  const isBusy = RS.active || missions.some(({ finished }) => !finished);
  const rests = !isBusy && !isWorkingSt(statusOf(agentKey(RS.agentId)));
  const hasEnded = ['cancelled', 'failed', 'blocked'].includes(ended) || rests;
  const rows = threadRows(convLocal() ? localMessages() : RS.msgs, hasEnded);
  const own = { at: 0, meta: {} };
  for (const { ack, answer, finished, result } of missions) {
    const at =
      ack && !answer && (!finished || result?.state === 'stale')
        ? rows.findIndex(({ id }) => id === ack.msgId)
        : -1;
    if (ack && at >= 0 && rows.slice(at).every(({ kind }) => kind === 'me'))
      rows.push({ ...own, id: `ack:${ack.msgId}`, kind: 'ack', text: ack.text, sig: 'ack' });
  }
  if (convLocal()) return rows;
  const waiting = panelWaiting().map(({ id, text, isQueued }): ThreadRow => {
    const waits = isQueued ? 'queued' : 'sent';
    return { ...own, id, kind: 'me', text, sig: waits, waits };
  });
  return [...rows, ...waiting];
}

export function paintThread() {
  const rows = currentRows();
  const empty = rows.length ? '' : emptyText();
  const signature = rows.map(({ id, sig }) => `${id} ${sig}`).join('\n') + empty;
  if (signature === shown) return;
  shown = signature;
  const wasNearEnd = isNearEnd();
  let firstNew: HTMLElement | undefined;
  const next = new Map(
    rows.map((row) => {
      const known = drawn.get(row.id);
      if (known?.sig === row.sig) return [row.id, known];
      const el = drawRow(row);
      if (!known && row.kind !== 'me') firstNew ??= el;
      return [row.id, { sig: row.sig, el }];
    }),
  );
  drawn = next;
  const elements = [...next.values()].map(({ el }) => el);
  const standing = [...body.children];
  const goesOn = standing.length > 0 && standing.every((one, at) => one === elements[at]);
  if (goesOn) body.append(...elements.slice(standing.length));
  else fill(body, elements, empty && h('p.muted', empty));
  settleScroll(rows, wasNearEnd, firstNew);
  atEnd = isNearEnd();
}

function emptyText() {
  const agent = panelAgent();
  if (RS.failed) return t('c_loadFail');
  if (RS.convId && !RS.loaded) return t('c_loading');
  return t('cv_fresh', { name: agent ? sayName(agent) : '' });
}

const scrollToRow = (row: HTMLElement) => body.scrollTo({ top: row.offsetTop - 10, behavior: 'instant' });
const scrollToEnd = () => body.scrollTo({ top: body.scrollHeight, behavior: 'instant' });

function settleScroll(rows: ThreadRow[], wasNearEnd: boolean, firstNew?: HTMLElement) {
  const lastOwn = rows.findLast(({ kind }) => kind === 'me');
  const ownRow = lastOwn && drawn.get(lastOwn.id)?.el;
  if (isFirst && rows.length) {
    isFirst = false;
    if (RS.stepsOpen || stick) scrollToEnd();
    else if (ownRow) scrollToRow(ownRow);
  } else if (stick) {
    scrollToEnd();
    jump.hidden = true;
  } else if (firstNew && wasNearEnd) {
    const isClose = ownRow && firstNew.offsetTop - ownRow.offsetTop < body.clientHeight / 2;
    scrollToRow(isClose ? ownRow : firstNew);
  } else if (firstNew) {
    newest = firstNew;
    jump.hidden = false;
  }
  stick = false;
}

function drawRow({ kind, text, at, meta, waits }: ThreadRow): HTMLElement {
  const time = h('small', waits === 'queued' ? t('att_wait') : at ? clockTime(at) : '');
  if (kind === 'note') return h('p.cv-note', { dir: 'auto' }, text);
  if (kind === 'ack') return h('.cv-row.ag', h('.cv-text', { dir: 'auto' }, h('p', text)));
  const picture = messagePicture(meta);
  if (kind === 'me') {
    const { words, files } = attSplit(text);
    return h(
      `.cv-row.me${waits ? '.waits' : ''}`,
      picture,
      words && h('.cv-text', { dir: 'auto' }, words),
      files.length > 0 && h('.box-chips', files.map(sentChip)),
      time,
    );
  }
  const words = h('.cv-text.md', { dir: 'auto' });
  renderMd(text, words);
  fileCards(words);
  return h('.cv-row.ag', picture, answerMedia(meta, words), words, time);
}

/** A message's picture, if it has one. Only pictures on the platform are loaded; other pictures stay links. */
function messagePicture({ image, image_url }: Fields): HTMLElement | null {
  const address = str(image) || str(image_url);
  if (!/^(\/api\/|https:\/\/)/.test(address)) return null;
  const link = h('a.cv-pic', { href: address, target: '_blank', rel: 'noopener noreferrer' });
  const own = ownPath(address);
  if (!own && !address.startsWith('/api/')) {
    link.textContent = new URL(address).hostname;
    return link;
  }
  const picture = h('img', { alt: '', onerror: () => link.remove() });
  link.append(picture);
  if (own) {
    ownUrl(own).then(
      (url) => (picture.src = url),
      () => link.remove(),
    );
  } else picture.src = address;
  openOnPlainClick(link, picture, own || address);
  return link;
}
