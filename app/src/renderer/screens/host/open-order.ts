// What is paid for, or told only once: it mustn't be ordered twice, nor get lost, because the owner has left the screen
// before its answer came.
import { saidInItsPlace } from '../../controls/unfinished.ts';
import type { ScreenContext } from './context.ts';
import { refreshes } from './refreshing.ts';

interface Visit<Answer> {
  /** It has begun or ended. */
  changed(): void;
  done(answer: Answer): void;
  failed(failure: unknown, of: string): void;
}

interface Orders<Answer> {
  /** What each is of. */
  underWay: Set<string>;
  /** Who hears of their ends. */
  visit?: Visit<Answer>;
}

/** For a key or a token of the account: the owner may have opened another business when it comes. */
export const ofAccount = (ctx: ScreenContext): ScreenContext => ({ ...ctx, begun: ctx.begunForAll });

/** What has come goes to the visit that is open by then, or else to the next one. It waits in the window's memory alone. */
function handOver<Answer>(ctx: ScreenContext, key: string, take: (answer: Answer) => void) {
  const place = ctx.begun<{ take?: typeof take; come: Answer[] }>(`handed over: ${key}`, { come: [] });
  place.take = take;
  ctx.onLeave(() => place.take === take && delete place.take);
  // once the screen stands in the page
  ctx.later(0, () => place.come.splice(0).forEach(take));
  return (answer: Answer) => {
    if (!place.take) return void place.come.push(answer);
    if (place.take !== take) refreshes.tell(performance.now()); // its lists were read before there was anything
    place.take(answer);
  };
}

/**
 * One at a time, or one `of` each thing. While it is under way, who comes back sees so and orders nothing more; what has come
 * is given to the visit that is open by then, or to the next. None of it reaches the disk.
 */
export function openOrder<Answer>(ctx: ScreenContext, key: string, own: Visit<Answer>) {
  const orders = ctx.begun<Orders<Answer>>(`order: ${key}`, { underWay: new Set() });
  const { underWay } = orders;
  orders.visit = own;
  ctx.onLeave(() => orders.visit === own && delete orders.visit);
  const give = handOver(ctx, key, own.done);
  const changed = () => orders.visit?.changed();

  return {
    /** Anything, unless it is asked of one. */
    isUnderWay: (of?: string) => (of === undefined ? underWay.size > 0 : underWay.has(of)),
    /** For the steps of one that takes several. */
    changed,
    /** The button that began it is busy and keeps the focus; any other can't be pressed meanwhile. */
    lock(button: HTMLButtonElement, of = '') {
      button.disabled = underWay.has(of) && !button.ariaBusy;
    },
    async place(work: () => Promise<Answer>, of = '') {
      if (underWay.has(of)) return;
      underWay.add(of);
      changed();
      const tell = await work().then(
        (answer) => () => give(answer),
        (failure: unknown) => () => {
          if (!orders.visit) return void ctx.partFailed(failure);
          saidInItsPlace();
          orders.visit.failed(failure, of);
        },
      );
      underWay.delete(of);
      tell();
      changed();
    },
  };
}
