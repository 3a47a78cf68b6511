// Cancels the renewal of a subscription. Sends the request only once, since after a lost answer it may have worked.
import { busyButton } from '../../controls/busy-button.ts';
import { fmtDay, h, acrossBusinesses, openOrder, type ScreenContext } from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { ACTIVE } from '../kits/plan-rules/index.ts';
import { cancelSubscription, type BillingStatus } from './routes.ts';
import { t } from './words.ts';

export function cancelRenewal(ctx: ScreenContext, onCanceled: (hasEnded: boolean) => void) {
  const node = busyButton('danger', t('acc_plan_cx_open'), ask);
  node.hidden = true;
  /** Says what has become of the cancellation. */
  const line = statusLine();
  const say = (text: string, kind?: '' | 'ok' | 'error') => status(line, text, kind);
  let isUncertain = false; // whether a request got no answer; kept while the screen is open

  const order = openOrder<Awaited<ReturnType<typeof cancelSubscription>>>(
    acrossBusinesses(ctx),
    'cancellation',
    {
      changed: lock,
      done({ scheduled_at, ended_at }) {
        say(ended_at ? t('acc_plan_cx_ended') : doneLine(scheduled_at), 'ok');
        onCanceled(!!ended_at);
      },
      failed() {
        isUncertain = true;
        say(t('acc_plan_cx_error'), 'error');
      },
    },
  );
  function lock() {
    order.lock(node);
    node.disabled ||= isUncertain;
  }
  if (order.isUnderWay()) say(t('acc_plan_cx_pending'));
  lock();

  async function ask() {
    say('');
    const reason = h('textarea', { rows: 3, maxLength: 500, dir: 'auto', 'data-passing': '' });
    const content = [h('p', t('acc_plan_cx_explanation')), field(t('acc_plan_cx_reason'), reason)];
    const isSure = await ctx.confirm(content, {
      title: t('acc_plan_cx_title'),
      ok: t('acc_plan_cx_open'),
      cancel: t('acc_plan_cx_back'),
      danger: true,
    });
    if (!isSure || ctx.signal.aborted) return;
    say(t('acc_plan_cx_pending'));
    await order.place(() => cancelSubscription(ctx, reason.value));
  }

  function doneLine(scheduled: string) {
    const done = t('acc_plan_cx_done');
    if (!scheduled) return done;
    const date = fmtDay(scheduled);
    return withUntil(done, t('acc_plan_cx_until'), date);
  }

  /** Shows the button only for an active subscription that the payment provider knows. */
  function follow({ customer_linked, subscription_status }: BillingStatus) {
    node.hidden = !customer_linked || !ACTIVE.includes(subscription_status);
  }

  return { node, line, follow };
}

/** Joins two sentences. Some languages put no space between them, and a translation may lack "{date}". */
export function withUntil(done: string, until: string, date: string): string {
  const filled = until.includes('{date}') ? until.replace('{date}', date) : `${until} ${date}.`;
  return `${done}${done.endsWith('。') ? '' : ' '}${filled}`;
}
