// The latest deliveries of one webhook, in the platform's order.
import { busyButton } from '../../controls/busy-button.ts';
import { literal } from '../../controls/panel-parts.ts';
import { badge, fmtDate, h, isKeyOf, loadedView, type ScreenContext } from '../host/index.ts';
import { listDeliveries, type WebhookDelivery } from './routes.ts';
import { t } from './words.ts';

const TONES = { delivered: 'ok', pending: 'warn', sending: 'warn', failed: 'bad', dead: 'bad' } as const;

export function deliveryLog(ctx: ScreenContext, id: string) {
  const view = loadedView(ctx, {
    load: () => listDeliveries(ctx, id),
    paint: (deliveries) =>
      deliveries.length
        ? h('ul', deliveries.map(deliveryRow))
        : h('p.muted', t('acc_webhooks_no_deliveries')),
    failed: t('webhooks_log_failed'),
  });
  const refresh = busyButton('ghost tiny-btn', t('refresh'), view.reload);
  const node = h('.webhook-log', h('.ns-row', h('h2', t('acc_webhooks_deliveries')), refresh), view.node);
  return { node, reload: view.reload };
}

function deliveryRow(delivery: WebhookDelivery) {
  const { status, attempts, max_attempts, last_error } = delivery;
  return h(
    'li.acc-log-row.ns-row',
    isKeyOf(TONES, status) ? badge(t(`acc_webhooks_st_${status}`), TONES[status]) : badge(status),
    literal(delivery.event_type),
    h(
      '.ns-row.ns-faint.webhook-outcome',
      literal(`HTTP ${delivery.response_status || '-'}`),
      h('span', t('acc_webhooks_attempts', { done: attempts, max: max_attempts })),
    ),
    h('time.ns-faint', fmtDate(delivery.created_at)),
    !!last_error && h('p.acc-status.ns-error', literal(last_error)),
  );
}
