// What is paid for, or told only once: it mustn't be ordered twice, nor get lost, because the owner has left the screen
// before its answer came.
import { saidInItsPlace } from '../../controls/unfinished.ts';
import type { ScreenContext } from './context.ts';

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
  /** For the next visit. */
  come?: { answer: Answer };
}

/**
 * One at a time. While it is under way, who comes back sees so and orders nothing more; what has come is given to the visit
 * that is open by then, or to the next. None of it reaches the disk.
 */
export function openOrder<Answer>(ctx: ScreenContext, key: string, own: Visit<Answer>) {
  const order = ctx.begun<Order<Answer>>(`order: ${key}`, { isUnderWay: false });
  order.visit = own;
  ctx.onLeave(() => order.visit === own && delete order.visit);
  // once the screen stands in the page
  ctx.later(0, () => {
    const { come } = order;
    delete order.come;
    if (come) own.done(come.answer);
  });

  return {
    isUnderWay: () => order.isUnderWay,
    async place(work: () => Promise<Answer>) {
      if (order.isUnderWay) return;
      order.isUnderWay = true;
      own.changed();
      const tell = await work().then(
        (answer) => () => (order.visit ? order.visit.done(answer) : (order.come = { answer })),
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
