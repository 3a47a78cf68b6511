import { useEffect, useEffectEvent, useReducer, useState } from 'react';
import { partOf, paymentPage, type PaymentPage, type Purchase } from '../../screens/host/index.ts';
import { useScreen } from '../runtime/index.ts';

interface Outcome {
  /** Called once the payment page is open. */
  opened(): void;
  failed(failure: unknown): void;
}

/** `paymentPage` as a hook. A panel that is closed and opened again still shows that the page is opening. */
export function usePaymentPage(
  purchase: Purchase,
  outcome: Outcome,
): Pick<PaymentPage, 'isOpening' | 'open'> {
  const ctx = useScreen();
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const [page, setPage] = useState<PaymentPage>();
  const opened = useEffectEvent(() => outcome.opened());
  const failed = useEffectEvent((failure: unknown) => outcome.failed(failure));
  useEffect(() => {
    const part = partOf(ctx);
    const visit = {
      changed: drawAgain,
      opened: () => opened(),
      failed: (failure: unknown) => failed(failure),
    };
    setPage(paymentPage(part.ctx, purchase, visit));
    return part.leave;
  }, [ctx, purchase]);
  return {
    isOpening: (what) => page?.isOpening(what) ?? false,
    open: async (what, ask, lead) => page?.open(what, ask, lead),
  };
}
