// What is paid for, or told only once: it mustn't be ordered twice, nor get lost, because the owner has left the screen
// before its answer came.
import { saidInItsPlace } from '../../controls/unfinished.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import { begin, isUnderWay } from '../../shared/under-way.ts';
import type { ScreenContext } from './context.ts';
import { refreshes } from './refreshing.ts';

interface Visit<Answer> {
  /** What comes stands nowhere else. Until the owner has it, the window's end asks about it. */
  isOnlyHere?: boolean;
  /** It has begun or ended. */
  changed(): void;
  done(answer: Answer): void;
  failed(failure: unknown, of: string): void;
}

interface Orders<Answer> {
  /** By what it is of, each that was ever ordered. */
  placed: Map<string, object>;
  /** While no visit was open. */
  come: Answer[];
  /** Who hears of their ends. */
  visit?: Visit<Answer>;
  work: UnsavedWork;
}

/** For a key or a token of the account: the owner may have opened another business when it comes. */
export const ofAccount = (ctx: ScreenContext): ScreenContext => ({ ...ctx, begun: ctx.begunForAll });

/**
 * One at a time, or one `of` each thing. While it is under way, who comes back sees so and orders nothing more; what has come
 * is given to the visit that is open by then, or to the next. None of it reaches the disk.
 */
export function openOrder<Answer>(ctx: ScreenContext, key: string, own: Visit<Answer>) {
  const orders = ctx.begun<Orders<Answer>>(`order: ${key}`, {
    placed: new Map(),
    come: [],
    work: { name: ctx.title, waits: true, kind: 'coming' },
  });
  const { placed, come, work } = orders;
  const ofThing = (of: string) => placed.get(of) ?? placed.set(of, { of }).get(of)!;
  const isAnyUnderWay = () => [...placed.values()].some(isUnderWay);
  orders.visit = own;
  ctx.onLeave(() => orders.visit === own && delete orders.visit);
  // once the screen stands in the page
  ctx.later(0, () => {
    for (const answer of come.splice(0)) own.done(answer);
    holdBack();
  });

  function changed() {
    holdBack();
    orders.visit?.changed();
  }
  function holdBack() {
    const isOwed = isAnyUnderWay() || come.some((answer) => answer !== undefined);
    if (own.isOnlyHere && isOwed) holdWork(work);
    else releaseWork(work);
  }
  function give(answer: Answer) {
    const { visit } = orders;
    if (!visit) return void come.push(answer);
    if (visit !== own) refreshes.tell(performance.now()); // its lists were read before there was anything
    visit.done(answer);
  }

  return {
    /** Anything, unless it is asked of one. */
    isUnderWay: (of?: string) => (of === undefined ? isAnyUnderWay() : isUnderWay(ofThing(of))),
    /** For the steps of one that takes several. */
    changed,
    /** The button that began it is busy and keeps the focus; any other can't be pressed meanwhile. */
    lock(button: HTMLButtonElement, of = '') {
      button.disabled = isUnderWay(ofThing(of)) && !isUnderWay(button);
    },
    async place(wanted: () => Promise<Answer>, of = '') {
      if (isUnderWay(ofThing(of))) return;
      const end = begin(ofThing(of));
      changed();
      const tell = await wanted().then(
        (answer) => () => give(answer),
        (failure: unknown) => () => {
          if (!orders.visit) return void ctx.partFailed(failure);
          saidInItsPlace();
          orders.visit.failed(failure, of);
        },
      );
      end();
      tell();
      changed();
    },
  };
}
