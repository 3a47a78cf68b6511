// The way to a page on which the owner pays, in their browser. It may take a while until that opens: who had left by then,
// came back and chose something else would find two such pages, and might pay both.
import { tellUnfinished } from '../../controls/unfinished.ts';
import { t } from '../../words/lookup.ts';
import type { ScreenContext } from './context.ts';
import { errorText } from './failed-call.ts';
import { openOrder } from './open-order.ts';

/** What is paid for. Some of it is sold on more than one screen. */
export type Purchase =
  'plan' | 'credits' | 'video credits' | 'avatar minutes' | 'account slots' | 'call balance' | 'domain';

interface Visit {
  changed(): void;
  /** The owner is there now. */
  opened(): void;
  failed(failure: unknown): void;
}

export type PaymentPage = ReturnType<typeof paymentPage>;

/** Who waits longer may try again. */
const COMES_WITHIN_MS = 60_000;

/** One at a time for each purchase, also when another screen or business is opened meanwhile, or the same one again. */
export function paymentPage(ctx: ScreenContext, purchase: Purchase, { changed, opened, failed }: Visit) {
  const since = performance.now();
  /** Also once the whole screen was left: the call may have gone well, and the page not opened. */
  const partFailed = (failure: unknown) => tellUnfinished(ctx.title(), errorText(failure));
  const order = openOrder<number>({ ...ctx, begun: ctx.begunAnywhere, partFailed }, `payment: ${purchase}`, {
    changed,
    failed,
    done: (openedAt) => void (openedAt >= since && opened()), // else the owner has long been there
  });

  /** False while one is on its way, which the owner is told. */
  function mayOpen() {
    if (order.isUnderWay()) ctx.toast(t('payment_opening'));
    return !order.isUnderWay();
  }

  return {
    /** Any, unless it is asked of what is to be paid. */
    isOpening: order.isUnderWay,
    mayOpen,
    /**
     * `ask` learns where the page is, and `lead` opens it. It answers false when there is something to say instead. What
     * comes too late is never opened: the owner may be at another page by then.
     */
    async open<Page>(what: string, ask: () => Promise<Page>, lead: (page: Page) => Promise<void | boolean>) {
      if (!mayOpen()) return;
      await order.place(async () => {
        const page = await inTime(ask());
        return (await lead(page)) === false ? -1 : performance.now();
      }, what);
    },
  };
}

function inTime<Page>(page: Promise<Page>): Promise<Page> {
  return new Promise((resolve, reject) => {
    const tooLate = new DOMException('The platform did not answer in time', 'TimeoutError');
    const timer = setTimeout(reject, COMES_WITHIN_MS, tooLate);
    page.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
