// The conversation as the owner sees it: what was said, what is being said now, and what the agent manager does now.
import { loadingNote } from '../../../controls/load-notes.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { emptyNote, fill, fmtDate, h, setText } from '../../host/index.ts';
import type { CoreNews, Mode } from '../news.ts';
import { sinceClock } from '../since-clock.ts';
import { keepLines, plain } from '../text.ts';
import { t } from '../words.ts';
import { openLog, type Entry, type EntryExtra, type EntryKind } from './log.ts';
import { asRead } from './said-text.ts';

const BUSY: readonly Mode[] = ['thinking', 'delegating', 'answering', 'transcribing'];
const SAID: readonly EntryKind[] = ['you', 'answer', 'core', 'error'];

const NEAR_END = 160;
/** Pixels that stay visible above the first question. */
const ROOM_ABOVE_QUESTIONS = 120;

export type Thread = ReturnType<typeof openThread>;

export function openThread({ wanted, modeChanged, answered, changed }: CoreNews) {
  const log = openLog();
  let mode: Mode = 'loading';
  let agent = '';
  /** The last bubble, which is still being written. `isPassing` marks a remark that the answer will replace. */
  let now = { text: '', isPassing: false };
  let heard = '';
  let requestAt = 0;
  let isOpening = false;
  let lastSaid = '';

  const status = h('span.core-status', { role: 'status' });
  const list = h('ol.core-log');
  const rows = rowsById<Entry>(list, (entry) => ({ row: drawEntry(entry) }));
  const empty = h('div.core-empty', loadingNote());
  const awaited = h(
    'div.core-awaited',
    { ariaHidden: 'true' },
    ['you', 'core', 'you', 'core'].map((kind) => h('div.core-bubble', { class: kind })),
  );

  const heardBubble = h('p.core-bubble.you', { dir: 'auto' });
  const bubble = h('p.core-bubble.core', { dir: 'auto' });
  const doing = h('span');
  const clock = h('time');
  const typing = h('p.core-typing', h('span.core-dots', h('i'), h('i'), h('i')), doing, clock);
  const saying = h('div.core-saying', heardBubble, bubble, typing);
  const questions = h('div.core-questions');
  const node = h('div.core-thread', empty, awaited, list, saying, questions);

  const isBusy = () => BUSY.includes(mode);
  const isNearEnd = () => node.scrollHeight - node.scrollTop - node.clientHeight < NEAR_END;
  const modeWords = () => (mode === 'delegating' ? t('delegating', { agent }) : t(mode));

  /** Scrolls along with new text, unless the owner reads further up or has questions to answer. */
  function keepingEnd(paint: () => void) {
    const wasNearEnd = isNearEnd();
    paint();
    if (wasNearEnd && !questions.childElementCount) toEnd();
  }

  function toEnd() {
    requestAnimationFrame(() => {
      node.scrollTop = node.scrollHeight;
      const first = questions.firstElementChild;
      if (!first) return;
      const above = first.getBoundingClientRect().top - node.getBoundingClientRect().top;
      if (above < ROOM_ABOVE_QUESTIONS) node.scrollTop += above - ROOM_ABOVE_QUESTIONS;
    });
  }

  function paintNow() {
    keepingEnd(() => {
      const isTyping = !heard && (now.text ? now.isPassing || isBusy() : isBusy());
      show(heardBubble, plain(heard).slice(-400));
      show(bubble, heard ? '' : now.isPassing ? plain(now.text) : keepLines(now.text).slice(0, 2400));
      bubble.classList.toggle('passing', now.isPassing);
      typing.hidden = !isTyping;
      if (isTyping) setText(doing, status.textContent || t('thinking'));
      tick();
    });
  }

  /** Updates the time since the request was sent. */
  function tick() {
    if (!typing.hidden) setText(clock, requestAt ? sinceClock(requestAt) : '');
  }

  function paintLog() {
    const entries = log.rows();
    keepingEnd(() => rows.show(entries));
    awaited.hidden = !isOpening || entries.length > 0;
    empty.hidden = isOpening || entries.length > 0;
    changed.tell();
  }

  function say(text: string, isPassing = false) {
    if (now.text === text && now.isPassing === isPassing) return;
    now = { text, isPassing };
    paintNow();
  }

  function add(kind: EntryKind, text: string, extra?: EntryExtra) {
    const outcome = log.add(kind, text, extra);
    if (outcome === 'empty') return;
    const isSaid = kind === 'answer' || kind === 'core';
    // an answer or an error replaces the text that is still being written
    if (isSaid || kind === 'error') say('');
    if (outcome === 'told') return;
    if (isSaid || kind === 'error') lastSaid = plain(text);
    paintLog();
    if (kind === 'you' || (isSaid && questions.childElementCount)) toEnd();
    if (kind === 'answer') answered.tell();
  }

  function drawEntry(entry: Entry): HTMLElement {
    const { kind, text, full, detail, isOld } = entry;
    const look = isOld ? '' : 'new';
    if (!SAID.includes(kind)) {
      const words = entry.open ? h('button.ghost', { type: 'button', onclick: entry.open }, text) : text;
      return h(
        'li.core-note',
        { class: `${kind} ${look}`, dir: 'auto' },
        words,
        detail ? h('small', { dir: 'auto' }, detail) : null,
      );
    }
    const words =
      kind === 'you'
        ? h('p', { dir: 'auto' }, full)
        : asRead(full, (address, from) => wanted.tell({ of: 'link', address, from }));
    const time = new Date(entry.at);
    return h(
      'li.core-said',
      { class: `${kind} ${look}` },
      h('div.core-bubble', { class: kind === 'you' ? 'you' : kind === 'error' ? 'core bad' : 'core' }, words),
      h('time', { dateTime: time.toISOString() }, fmtDate(time, { timeStyle: 'short' })),
    );
  }

  return {
    /** Shows `note` instead of the conversation, because the business's agent manager wasn't found. */
    fail: (note: HTMLElement) => void fill(empty, note),
    /** Invites the owner to write, once the agent manager is found. */
    welcome: () => void fill(empty, emptyNote(t('title'), t('logEmpty'))),
    node,
    status,
    questions,
    rows: log.rows,
    mode: () => mode,
    isBusy,
    tick,
    paint: paintLog,
    add,
    say,
    /** The bubble that is still being written. */
    saying: () => now,
    toEnd,
    setMode(next: Mode, who?: string) {
      mode = next;
      if (who) agent = who;
      setText(status, modeWords());
      modeChanged.tell(mode);
      paintNow();
    },
    /** Shows what the agent manager does now. `mode` stays as it is. */
    setStep(line: string) {
      setText(status, line);
      if (!typing.hidden) setText(doing, line);
    },
    hear(words: string) {
      heard = words;
      paintNow();
    },
    heard: () => heard,
    /** When the owner's last request was sent; 0 if there is none. */
    requestAt: () => requestAt,
    /** Call this when a request of the owner's is sent. */
    requestLeft(time: number) {
      requestAt = time;
    },
    /** Whether an earlier conversation is being loaded. */
    setOpening(opening: boolean) {
      isOpening = opening;
      paintLog();
    },
    begin(history: Parameters<typeof log.begin>[0]) {
      log.begin(history);
      lastSaid = plain(history.findLast(({ kind }) => kind !== 'you')?.full);
      paintLog();
      toEnd();
    },
    clear() {
      log.begin([]);
      isOpening = false;
      requestAt = 0;
      lastSaid = '';
      fill(questions);
      say('');
      paintLog();
    },
    /** The last words on the screen, which are sent along when the owner asks an agent for help. */
    place: () => (plain(now.text) || lastSaid).slice(0, 200),
  };
}

function show(node: HTMLElement, text: string) {
  node.hidden = !text;
  setText(node, text);
}
