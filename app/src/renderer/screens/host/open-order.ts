// What is paid for, or told only once: it mustn't be ordered twice, nor get lost, because the owner has left the screen
// before its answer came.
import { saidInItsPlace } from '../../controls/unfinished.ts';
import type { ScreenContext } from './context.ts';
import { refreshes } from './refreshing.ts';

interface Visit<Answer> {
  /** It has begun or ended. */
  changed(): void;
  done(answer: Answer): void;
  failed(failure: unknown): void;
}

interface Order<Answer> {
  isUnderWay: boolean;
  /** Who hears of its end. */
  visit?: Visit<Answer>;
}

/** For a key or a token of the account: the owner may have opened another business when it comes. */
export const ofAccount = (ctx: ScreenContext): ScreenContext => ({ ...ctx, begun: ctx.begunForAll });

/** What has come goes to the visit that is open by then, or else to the next one. It waits in the window's memory alone. */
export function handOver<Answer>(ctx: ScreenContext, key: string, take: (answer: Answer) => void) {
  const place = ctx.begun<{ take?: typeof take; come?: { answer: Answer } }>(`handed over: ${key}`, {});
  place.take = take;
  ctx.onLeave(() => place.take === take && delete place.take);
  // once the screen stands in the page
  ctx.later(0, () => {
    const { come } = place;
    delete place.come;
    if (come) take(come.answer);
  });
  return (answer: Answer) => {
    if (!place.take) return void (place.come = { answer });
    if (place.take !== take) refreshes.tell(performance.now()); // its lists were read before there was anything
    place.take(answer);
  };
}

/**
 * One at a time. While it is under way, who comes back sees so and orders nothing more; what has come is given to the visit
 * that is open by then, or to the next. None of it reaches the disk.
 */
export function openOrder<Answer>(ctx: ScreenContext, key: string, own: Visit<Answer>) {
  const order = ctx.begun<Order<Answer>>(`order: ${key}`, { isUnderWay: false });
  order.visit = own;
  ctx.onLeave(() => order.visit === own && delete order.visit);
  const give = handOver(ctx, key, own.done);

  return {
    isUnderWay: () => order.isUnderWay,
    async place(work: () => Promise<Answer>) {
      if (order.isUnderWay) return;
      order.isUnderWay = true;
      own.changed();
      const tell = await work().then(
        (answer) => () => give(answer),
        (failure: unknown) => () => {
          if (order.visit) saidInItsPlace(); // else the ground tells it
          order.visit?.failed(failure);
        },
      );
      order.isUnderWay = false;
      tell();
      order.visit?.changed();
    },
  };
}
