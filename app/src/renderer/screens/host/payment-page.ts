// Opens payment pages in the owner's browser, one at a time for each kind of purchase. Opening may take a while: an
// owner who left, came back and chose something else could otherwise get two pages, and pay both.
import { reportLateFailure } from '../../controls/late-failures.ts';
import { t } from '../../words/lookup.ts';
import type { ScreenContext } from './context.ts';
import { errorText } from './failed-call.ts';
import { openOrder } from './open-order.ts';

/** What the owner can pay for. Two screens that sell the same thing share its payment page. */
export type Purchase =
  'plan' | 'credits' | 'video credits' | 'avatar minutes' | 'account slots' | 'call balance' | 'domain';

interface Visit {
  changed(): void;
  /** Called when the payment page is open in the browser. */
  opened(): void;
  failed(failure: unknown): void;
}

export type PaymentPage = ReturnType<typeof paymentPage>;

/** If a payment page hasn't opened after this time, the owner may try again. */
const COMES_WITHIN_MS = 60_000;

/** Opens one page at a time for each kind of purchase, even if the owner changes the screen or business meanwhile. */
export function paymentPage(ctx: ScreenContext, purchase: Purchase, { changed, opened, failed }: Visit) {
  const since = performance.now();
  /** Reports a payment page that didn't open, also after the screen was left: the usual `partFailed` is silent then. */
  const partFailed = (failure: unknown) => reportLateFailure(ctx.title(), errorText(failure), failure);
  const order = openOrder<number>({ ...ctx, begun: ctx.begunAnywhere, partFailed }, `payment: ${purchase}`, {
    changed,
    failed,
    done: (openedAt) => void (openedAt >= since && opened()), // ignores a page opened before this visit
  });

  /** Whether a payment page may be opened. While another payment page is opening, a toast says so. */
  function mayOpen() {
    if (order.isUnderWay()) ctx.toast(t('payment_opening'));
    return !order.isUnderWay();
  }

  return {
    /** Whether the payment page for one choice is opening; without a choice, whether any payment page is. */
    isOpening: order.isUnderWay,
    mayOpen,
    /**
     * `ask` gets the page's address and `lead` opens it, or shows a message and returns false. A page that comes too
     * late is never opened: another payment page may be open by then.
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
