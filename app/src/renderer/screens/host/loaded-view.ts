// A part of a screen that shows data read from the platform, in each state: waiting, remembered, fresh or failed.
import { loadingNote } from '../../controls/load-notes.ts';
import { readUpToDate } from '../../shared/changes-made.ts';
import { oldNote } from '../../controls/old-note.ts';
import { h, type Child } from '../../shared/h.ts';
import { isEqual } from '../../shared/is-equal.ts';
import type { ScreenContext } from './context.ts';
import { errorText, type Fallback } from './failed-call.ts';
import type { Keeping } from './remembered-answers.ts';
import { refreshes } from './refreshing.ts';
import { repaint } from './repaint.ts';
import { failNote } from './marks.ts';

interface Read<Answer> extends Keeping {
  /** The key under which the answer is remembered. Without a key, the answer isn't remembered. */
  key?: string;
  load(): Promise<Answer>;
  /** Draws the answer, also an empty one. */
  paint(answer: Answer, remembered: boolean): Child;
  /** Shown until the first answer, in place of the usual "Loading" note. */
  waiting?: Child;
  /** The sentence for a failure that names no reason: "Couldn't load your secrets." */
  failed?: Fallback;
}

export interface LoadedView<Answer = unknown> {
  node: HTMLElement;
  /** Call this after a change: it forgets the remembered answer and reads again. Never rejects. */
  reload(): Promise<void>;
  /** Reads what the platform holds now, for a change that builds on it, even after the screen was left. May reject. */
  fresh(): Promise<Answer>;
  /** Draws the last answer again, or `answer` if a change has brought a new one. */
  repaint(answer?: Answer): void;
  /** The answer that is shown now. */
  shown(): Answer | undefined;
}

/** A view that loads by itself. After a failed read the last answer stays, marked as old. */
export function loadedView<Answer>(ctx: ScreenContext, read: Read<Answer>): LoadedView<Answer> {
  const trouble = h('.ns-loaded-note');
  const content = h('div', read.waiting ?? loadingNote());
  const node = h('.ns-loaded', { tabIndex: -1 }, trouble, content);
  const begin = ctx.newest();
  let begunAt = 0;
  let isPainted = false;
  let latest: { answer: Answer; remembered: boolean } | undefined;

  const change = (part: HTMLElement, make: () => Child) => repaint(part, make, node);

  async function load({ onlyNews = false } = {}) {
    begunAt = performance.now();
    const isWanted = begin();
    const answer = () => readUpToDate(read.load, isWanted);
    function paint(answer: Answer, remembered: boolean) {
      if (!isWanted()) return;
      const isNews = !onlyNews || !isEqual({ answer, remembered }, latest);
      latest = { answer, remembered };
      if (isNews) change(content, () => read.paint(answer, remembered));
      isPainted = true;
      if (!remembered) change(trouble, () => null);
    }
    try {
      if (read.key) await ctx.cached(read.key, answer, paint, read);
      else paint(await answer(), false);
    } catch (failure) {
      if (isWanted()) sayFailed(errorText(failure, read.failed));
    }
  }

  function sayFailed(why: string) {
    if (isPainted)
      return change(trouble, () =>
        h(
          'div',
          { 'data-reads-again': '' },
          oldNote(why, () => load()),
        ),
      );
    change(content, () => failNote(why, () => load()));
  }

  function reload(how?: { onlyNews: boolean }) {
    if (read.key) ctx.forget(read.key);
    return load(how);
  }
  // draws only changed data, so that what the owner has typed or chosen here stays
  ctx.whenOutdated(() => reload({ onlyNews: true }));
  ctx.onLeave(refreshes.add((at) => void (begunAt < at && reload({ onlyNews: true }))));
  // loads only after the caller's code has run: drawing a remembered answer may need what that code defines
  queueMicrotask(() => begunAt || void load());
  function show(answer: Answer | undefined) {
    if (answer !== undefined) latest = { answer, remembered: false };
    const { answer: held, remembered } = latest ?? {};
    if (latest) change(content, () => read.paint(held as Answer, remembered === true));
  }
  return {
    node,
    reload: () => reload(),
    async fresh() {
      const isWanted = begin(); // drops an older answer that is still on its way
      if (read.key) ctx.forget(read.key);
      const answer = await read.load();
      if (isWanted()) {
        show(answer);
        change(trouble, () => null);
      }
      return answer;
    },
    repaint: show,
    shown: () => latest?.answer,
  };
}
