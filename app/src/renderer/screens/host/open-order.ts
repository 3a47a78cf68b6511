// Orders for things that cost money, or that the platform tells only once, such as a key. The owner may leave the
// screen before the answer comes: the thing must then neither be ordered twice nor get lost.
import { shownInItsPlace } from '../../controls/late-failures.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import { markUnderWay, isUnderWay } from '../../shared/under-way.ts';
import type { ScreenContext } from './context.ts';
import { refreshes } from './refreshing.ts';

interface Visit<Answer> {
  /** Set if the answer is stored nowhere else. Closing the window then asks first, until the owner has the answer. */
  isOnlyHere?: boolean;
  /** Called when an order has begun or ended. */
  changed(): void;
  done(answer: Answer): void;
  failed(failure: unknown, of: string): void;
}

interface Orders<Answer> {
  /** An object for each thing that was ever ordered, with which `isUnderWay` tells whether it is being ordered now. */
  placed: Map<string, object>;
  /** Answers that came while the screen was closed. */
  come: Answer[];
  /** The open screen, which gets the answers. */
  visit?: Visit<Answer>;
  work: UnsavedWork;
}

/** For ordering a key or token of the whole account: its answer also shows if another business is open. */
export const acrossBusinesses = (ctx: ScreenContext): ScreenContext => ({ ...ctx, begun: ctx.begunForAll });

/**
 * Lets the owner order one thing at a time, such as a key. With `of`, the name of the thing, different things can be
 * ordered at the same time, but none twice. An owner who leaves the screen and comes back sees that the order is under
 * way. The answer goes to the open screen, or else to the next visit. Nothing is written to the disk.
 */
export function openOrder<Answer>(ctx: ScreenContext, key: string, own: Visit<Answer>) {
  const orders = ctx.begun<Orders<Answer>>(`order: ${key}`, {
    placed: new Map(),
    come: [],
    work: { name: ctx.title, outlivesScreens: true, kind: 'coming' },
  });
  const { placed, come, work } = orders;
  const ofThing = (of: string) => placed.get(of) ?? placed.set(of, { of }).get(of)!;
  const isAnyUnderWay = () => [...placed.values()].some(isUnderWay);
  orders.visit = own;
  ctx.onLeave(() => orders.visit === own && delete orders.visit);
  // waits until the window has put the screen's nodes into the page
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
    if (visit !== own) refreshes.tell(performance.now()); // the reopened screen's lists are older than this answer
    visit.done(answer);
  }

  return {
    /** Whether `of` is being ordered now; without `of`, whether anything is. */
    isUnderWay: (of?: string) => (of === undefined ? isAnyUnderWay() : isUnderWay(ofThing(of))),
    /** Tells the open screen that an order has gone a step further. Only needed for orders of several steps. */
    changed,
    /** Disables `button` while `of` is being ordered, unless the order began with `button`, which is busy then. */
    lock(button: HTMLButtonElement, of = '') {
      button.disabled = isUnderWay(ofThing(of)) && !isUnderWay(button);
    },
    async place(wanted: () => Promise<Answer>, of = '') {
      if (isUnderWay(ofThing(of))) return;
      const end = markUnderWay(ofThing(of));
      changed();
      const tell = await wanted().then(
        (answer) => () => give(answer),
        (failure: unknown) => () => {
          if (!orders.visit) return void ctx.partFailed(failure);
          shownInItsPlace(failure);
          orders.visit.failed(failure, of);
        },
      );
      end();
      tell();
      changed();
    },
  };
}
