// Every message that was sent for this contract, and whether it arrived.
import { badge } from '../../host/index.ts';
import { button, h, livePart } from '../../kits/making/index.ts';
import { dayTime } from '../dates.ts';
import { errorWords } from '../errors.ts';
import { keptSection, muted } from '../parts.ts';
import type { Contract, Delivery } from '../records.ts';
import type { Shell } from '../shell.ts';
import { DELIVERY_KINDS, DELIVERY_STATES, wordIn } from '../code-names.ts';
import { t } from '../words.ts';

const FAILED = ['failed', 'unknown', 'bounced'];
const hasFailed = ({ deliveries }: Contract) => deliveries.some(({ status }) => FAILED.includes(status));

export function deliverySection(shell: Shell, shown: () => Contract) {
  const list = livePart(
    'ns-stack',
    () => [shown().deliveries, shell.canSend()],
    () => {
      const { deliveries } = shown();
      return deliveries.length
        ? h('ul.ct-lines', deliveries.map(row))
        : muted(t('No deliveries recorded yet.'));
    },
  );

  function row(delivery: Delivery) {
    const { kind, channel, destination, recipient_id, status, error_code, updated_at } = delivery;
    const channels: Record<string, string> = {
      whatsapp: 'WhatsApp',
      email: t('Email'),
      webhook: t('Webhook'),
    };
    const name = shown().spec.recipients.find(({ id }) => id === recipient_id)?.name;
    const isBad = FAILED.includes(status);
    return h(
      'li',
      h(
        '.ns-grow',
        h('b', { 'data-row-name': '' }, wordIn(DELIVERY_KINDS, kind) ?? kind),
        ' ',
        h('span.muted', channels[channel]),
        destination && h('div', { dir: 'auto', 'data-row-name': '' }, destination),
        name && h('.ns-faint', { dir: 'auto' }, name),
        error_code &&
          h(
            'details.ct-fold',
            h('summary', t('Error details')),
            h('p', errorWords(error_code)),
            h('code', { dir: 'ltr' }, error_code),
          ),
      ),
      badge(wordIn(DELIVERY_STATES, status) ?? status, isBad ? 'bad' : status === 'delivered' ? 'ok' : ''),
      h('span.ns-faint', dayTime(updated_at)),
      isBad && shell.canSend() && button(t('Retry'), () => retry(delivery), { kind: 'plain', small: true }),
    );
  }

  async function retry({ id, status }: Delivery) {
    const word = t('Retry');
    const text = t('This message may already have been sent. Have you reviewed it and want to resend?');
    if (status === 'unknown' && !(await shell.ctx.confirmDo(word, text, word, 'primary'))) return;
    await shell.attempt(async () => {
      await shell.api.retryDelivery(shown().id, id);
      await shell.refreshDetail();
    });
  }

  /** Whether the owner has opened or closed this section. If so, a failed delivery no longer opens it. */
  let isOwners = shell.state.folds.has(`${shown().id} deliveries`);
  const node = keptSection(shell.state, `${shown().id} deliveries`, t('Sending and delivery'), (body) =>
    body.append(
      muted(
        t(
          'Provider acceptance is not proof that the recipient read the message. Review unknown outcomes before retrying.',
        ),
      ),
      list.node,
    ),
  );
  node.querySelector('summary')!.addEventListener('click', () => (isOwners = true));
  return {
    node,
    update() {
      list.update();
      if (!isOwners && hasFailed(shown())) node.open = true;
    },
  };
}
