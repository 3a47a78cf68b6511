// Keeps the cards that ask the owner to allow an agent's action. Only the first is shown and can be answered.
// Each card ends exactly once.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { onThisClock, platformNow } from '../platform/clock.ts';
import { cut } from '../shared/cut.ts';
import {
  ARM_DELAY_MS,
  type AnswerReceipt,
  type ApprovalAnswer,
  type ApprovalCard,
  type ApprovalState,
  type ApprovalView,
  type CancelReason,
  type LocalWaiting,
  type LongText,
  type OwnerAnswer,
} from '../shared/records/approval.ts';
import type { ShellPage } from '../shell/index.ts';

interface CardPlace {
  send(state: ApprovalState): void;
  isSender(page: ShellPage): boolean;
}

/** The main window, which shows a card inside the conversation that asked. */
export interface CardHost extends CardPlace {
  ready(): boolean;
  reveal(view: ApprovalView): void;
}

/** The small window for cards that the main window cannot show. */
export interface CardCorner extends CardPlace {
  /** Rejects when the window cannot be shown. */
  show(options: { focus: boolean }): Promise<void>;
  hide(): void;
  /** Asks in a system dialog instead of this window. True when the owner allows; `signal` closes the dialog. */
  askInDialog(view: ApprovalView, signal: AbortSignal): Promise<boolean>;
}

export interface HeadInfo {
  id: string;
  agent_name: string;
  kind: string;
  subject: string;
}

export type SheetEvent =
  | { type: 'head' | 'expired'; card: HeadInfo }
  | { type: 'count'; count: number; head: HeadInfo | null; askers: LocalWaiting['askers'] };

export interface CardOptions {
  /** When the approval card expires, in milliseconds since 1970 by the platform's clock. */
  expiresAt?: number;
  /** Aborting this signal withdraws the card. */
  signal?: AbortSignal;
  /**
   * The subjects, such as paths, of the allowed actions for which the card's action would have to wait. `tellWaits`
   * updates the card.
   */
  waitsFor?(): string[];
  /** Builds the approval card again if it waited behind others. Rejects if the owner needn't be asked any more. */
  renew?(): Promise<ApprovalView>;
}

interface Entry extends Pick<CardOptions, 'waitsFor' | 'renew'> {
  id: string;
  view: ApprovalView;
  /** When the approval card expires, by the platform's clock. */
  expiresAt: number;
  /** When the approval card was first shown, by `performance.now()`; undefined until then. */
  shownAt?: number;
  isInDialog: boolean;
  isRenewing: boolean;
  /** Aborted when the card ends. */
  life: AbortController;
  resolve(answer: ApprovalAnswer): void;
}

/** A card's deadline is checked this often: timers stop in sleep, and the platform's clock may be corrected. */
const LOOK_AGAIN_MS = 15_000;
const mostBypassHours = 24;
const LONG_TEXTS: LongText[] = ['subject', 'detail'];
const SENT_AT_ONCE = 200_000;
/** How many characters of a long text's end an approval card always shows. */
const LAST_SENT = 2000;

const queue: Entry[] = [];
let host: CardHost | undefined;
let corner: CardCorner | undefined;
let attention: ((event: SheetEvent) => void) | undefined;

/** Shows a card to the owner, after all cards that wait already. Never rejects. */
export function ask(
  view: ApprovalView,
  { expiresAt = 0, signal, waitsFor, renew }: CardOptions = {},
): Promise<ApprovalAnswer> {
  if (signal?.aborted) return Promise.resolve({ choice: 'withdrawn' });
  if (expiresAt && expiresAt <= platformNow()) return Promise.resolve({ choice: 'expired' });

  return new Promise((resolve) => {
    const id = `apr_${randomUUID().slice(0, 10)}`;
    const life = new AbortController();
    const fresh = { isInDialog: false, isRenewing: false };
    const entry: Entry = { id, view, expiresAt, ...fresh, life, resolve, waitsFor };
    if (queue.length) entry.renew = renew;
    signal?.addEventListener('abort', () => settle(entry, { choice: 'withdrawn' }), { signal: life.signal });
    if (expiresAt) void expireInTime(entry);
    queue.push(entry);
    tellCount();
    if (queue.length === 1) showHead();
    else pushState();
  });
}

/** Takes an answer from a page, if that page shows the approval cards and the answer is about the first one. */
export function answerCard(sender: ShellPage, id: string, answer: unknown): AnswerReceipt {
  const [head] = queue;
  const showsCards = corner?.isSender(sender) || (hosted() && host?.isSender(sender));
  if (!showsCards) return { ok: false, reason: 'not_the_card' };
  if (!head || head.id !== id) return { ok: false, reason: 'not_current' };
  if (head.shownAt === undefined || performance.now() < head.shownAt + ARM_DELAY_MS)
    return { ok: false, reason: 'not_armed' };
  settle(head, offeredPartOf(answer, head.view));
  return { ok: true };
}

/** Ends every approval card without an answer. The code that waits for the cards continues only after this call. */
export function cancelAll(reason: CancelReason = 'app_stopped') {
  for (const entry of queue.splice(0)) end(entry, { choice: 'cancelled', reason });
  tellCount();
  showHead();
}

/** Shows the waiting card and focuses its window. Call this only when the owner asks for it. False if no card waits. */
export function focus(): boolean {
  const [head] = queue;
  if (!head) return false;
  const isRevealed = hosted() && attempt(() => host?.reveal(head.view));
  if (!isRevealed) void showInCorner(head, { focus: true });
  pushState();
  return true;
}

export function pending(): number {
  return queue.length;
}

/** Whether the main window can show cards now. It shows only cards that name an agent or a conversation. */
export function hosted(): boolean {
  const view = queue[0]?.view;
  return Boolean(host?.ready() && (!view || view.agent_id || view.conversation_id));
}

export function currentState(): ApprovalState {
  const [head] = queue;
  if (head?.shownAt === undefined) return { item: null, waiting: queue.length };
  const { id, view, expiresAt, shownAt } = head;
  const waits_for = head.waitsFor?.() ?? [];
  const sent = { ...view, ...sentTexts(view) };
  const armed_at = Date.now() + Math.ceil(shownAt + ARM_DELAY_MS - performance.now());
  return {
    item: {
      ...sent,
      id,
      expires_at: onThisClock(expiresAt),
      armed_at,
      ...(waits_for.length > 0 && { waits_for }),
    },
    waiting: queue.length - 1,
  };
}

/** The next part of a long text on the shown approval card. Empty at the text's end, or when the card has ended. */
export function textFrom(id: string, name: LongText, from: number): string {
  const [head] = queue;
  const text = head?.id === id && LONG_TEXTS.includes(name) ? head.view[name] : '';
  return cut(text?.slice(from), SENT_AT_ONCE);
}

/** Shortens long texts to the part that a page draws at first: a text of 25 MB would block the page. */
function sentTexts(view: ApprovalView): Pick<ApprovalCard, 'unsent'> & Partial<ApprovalView> {
  const long = LONG_TEXTS.filter((name) => (view[name] ?? '').length > 2 * SENT_AT_ONCE);
  if (!long.length) return {};
  const parts = long.map((name) => {
    const text = view[name] ?? '';
    const beginning = cut(text, SENT_AT_ONCE);
    const to = cut(text, text.length - LAST_SENT).length;
    return { name, text: beginning + text.slice(to), unsent: { from: beginning.length, to } };
  });
  return {
    ...Object.fromEntries(parts.map(({ name, text }) => [name, text])),
    unsent: Object.fromEntries(parts.map(({ name, unsent }) => [name, unsent])),
  };
}

/** Sets the two places that show approval cards, and the listener that notifies the owner. */
export function connectSheet(to: { host: CardHost; corner: CardCorner; attention: typeof attention }) {
  ({ host, corner, attention } = to);
}

/** Moves the approval card to the other window. Call when the main window has become able or unable to show cards. */
export function showWaitingCard() {
  if (queue.length) showHead();
}

/** Updates which actions the shown card's request has to wait for. Call when an allowed action has begun or ended. */
export function tellWaits() {
  if (queue[0]?.waitsFor) pushState();
}

/** Tells the owner that an allowed action expired before its turn. */
export function tellLapsed(card: HeadInfo) {
  tell({ type: 'expired', card });
}

function showHead() {
  const [head] = queue;
  if (head?.renew) return void renewed(head);
  if (head && head.shownAt === undefined) {
    head.shownAt = performance.now();
    tell({ type: 'head', card: infoOf(head) });
  }
  if (head && !hosted()) void showInCorner(head, { focus: false });
  else attempt(() => corner?.hide());
  pushState();
}

/**
 * Builds the approval card again before it is shown. While it waited, another action may have changed the files that it
 * names, or the owner may have made a rule that decides the request.
 */
async function renewed(entry: Entry) {
  if (entry.isRenewing) return;
  entry.isRenewing = true;
  const view = await entry.renew?.().catch(() => undefined);
  entry.renew = undefined;
  if (entry.life.signal.aborted) return;
  if (!view) return settle(entry, { choice: 'outdated' });
  entry.view = view;
  showHead();
}

async function showInCorner(entry: Entry, options: { focus: boolean }) {
  try {
    await corner?.show(options);
  } catch (failure) {
    console.error('The approval sheet could not be shown:', failure);
    await askInDialog(entry);
  }
}

/** Asks in a system dialog. If the dialog fails too, the request is refused. */
async function askInDialog(entry: Entry) {
  if (entry.isInDialog || entry.life.signal.aborted) return;
  entry.isInDialog = true;
  const isAllowed = await corner?.askInDialog(entry.view, entry.life.signal).catch((failure: unknown) => {
    if (!entry.life.signal.aborted) console.error('The approval dialog could not be shown:', failure);
    return false;
  });
  settle(entry, { choice: isAllowed ? 'allow' : 'deny' });
}

function pushState() {
  const state = currentState();
  if (host?.ready()) attempt(() => host?.send(state));
  attempt(() => corner?.send(state));
}

async function expireInTime(entry: Entry) {
  const { signal } = entry.life;
  const left = () => entry.expiresAt - platformNow();
  while (left() > 0 && !signal.aborted) {
    await pause(Math.min(left(), LOOK_AGAIN_MS), undefined, { signal, ref: false }).catch(() => {});
  }
  settle(entry, { choice: 'expired' });
}

function settle(entry: Entry, answer: ApprovalAnswer) {
  const position = queue.indexOf(entry);
  if (position < 0) return;
  queue.splice(position, 1);
  end(entry, answer);
  if (answer.choice === 'expired') tell({ type: 'expired', card: infoOf(entry) });
  if (position === 0) showHead();
  else pushState();
  tellCount();
}

function end(entry: Entry, answer: ApprovalAnswer) {
  entry.life.abort();
  entry.resolve(answer);
}

/** Reads a page's answer. Anything but "allow" is a refusal. Of an approval, keeps only what the card offered. */
function offeredPartOf(answer: unknown, view: ApprovalView): OwnerAnswer {
  const { choice, remember, bypass_hours: hours, unprotected }: Record<string, unknown> = Object(answer);
  if (choice !== 'allow') return remember === 'deny_rule' ? { choice: 'deny', remember } : { choice: 'deny' };

  const allowed: OwnerAnswer = { choice };
  const offer = view.remember.find(({ id }) => id === remember);
  if (offer) allowed.remember = offer.id;
  if (view.allow_bypass && typeof hours === 'number' && hours > 0) {
    allowed.bypass_hours = Math.min(hours, mostBypassHours);
  }
  if (view.protected_run && unprotected === true) allowed.unprotected = true;
  return allowed;
}

function infoOf({ id, view }: Entry): HeadInfo {
  return { id, agent_name: view.agent_name, kind: view.kind, subject: cut(view.subject, SENT_AT_ONCE) };
}

function tellCount() {
  const [head] = queue;
  const askers = queue.map(({ view: { agent_id, conversation_id } }) => ({ agent_id, conversation_id }));
  tell({ type: 'count', count: queue.length, head: head ? infoOf(head) : null, askers });
}

function tell(event: SheetEvent) {
  attempt(() => attention?.(event));
}

/** Runs a step that uses a window or a listener. A failure is only logged: the waiting action must get its answer. */
function attempt(step: () => void): boolean {
  try {
    step();
    return true;
  } catch (failure) {
    console.error('Approval sheet:', failure);
    return false;
  }
}
