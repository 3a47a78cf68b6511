// The plan's limit for social accounts, and the purchase of more slots.
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { dollars } from '../../words/figures.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { badge, fill, h } from '../host/index.ts';
import type { Slots } from './slots.ts';
import { t } from './words.ts';

export const upgradeCard = ({ upgradeSlots, upgradePlan }: Slots, openPlans: () => void) =>
  h(
    'button.ns-card.conn-upgrade',
    { type: 'button', onclick: openPlans },
    h('strong', t('socialConnect.card.upgradeBenefit', { slots: upgradeSlots })),
    h('span.muted', t('socialConnect.card.upgradePlanLine', { plan: inOwnDirection(upgradePlan) })),
    h('span', badge(t('upgrade'), 'accent')),
  );

/** Call this once, and the returned function for each repaint: the number of slots that the owner has chosen stays. */
export function slotsView(buy: (quantity: number) => Promise<unknown>) {
  let quantity = 1;

  function stepper({ price, most }: Slots) {
    const count = h('output', [quantity]);
    const buySlots = busyButton('', '', () => buy(quantity));
    const less = button('tiny-btn', '−', () => choose(quantity - 1));
    const more = button('tiny-btn', '+', () => choose(quantity + 1));
    [less.ariaLabel, more.ariaLabel] = [t('acc_channels_fewer'), t('acc_channels_more')];
    function choose(wanted: number) {
      quantity = Math.min(Math.max(1, wanted), most);
      fill(count, quantity);
      less.disabled = quantity <= 1;
      more.disabled = quantity >= most;
      const total = dollars(Math.round(price * quantity * 100) / 100);
      fill(buySlots, t('socialConnect.card.buyQty', { count: quantity, price: dollars(price), total }));
    }
    choose(quantity);
    return h(
      '.ns-row.ns-end',
      h('.conn-stepper.ns-row', { 'data-each-click': '' }, less, count, more),
      buySlots,
    );
  }

  return (slots: Slots) => {
    const { used, allowance, pending, plan, planSlots, purchased, upgradePlan, upgradeSlots, isOver } = slots;
    const price = dollars(slots.price);
    return h(
      'section.ns-stack.conn-usage',
      { class: !slots.canConnect && 'full' },
      h(
        'p',
        h('strong', t('socialConnect.card.usage', { used, allowance })),
        pending > 0 && ` ${t('socialConnect.card.connecting', { pending })}`,
      ),
      h(
        'p.muted',
        t('socialConnect.card.planNow', { plan: inOwnDirection(plan) }),
        ' ',
        planSlots > 0
          ? t(`socialConnect.card.planNow${planSlots === 1 ? 'One' : 'Some'}`, { count: planSlots })
          : t('socialConnect.card.planNowNone', {
              price,
              plan: inOwnDirection(upgradePlan),
              slots: upgradeSlots,
            }),
        purchased > 0 && ` ${t('socialConnect.card.purchased', { count: purchased })}`,
      ),
      h('p.ns-faint', t('socialConnect.card.freesSlot')),
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('strong', t('socialConnect.card.qtyTitle')),
          h('p.muted', t('socialConnect.card.qtyHint', { price })),
        ),
        stepper(slots),
      ),
      isOver && h('p.conn-bad', { role: 'alert' }, t('socialConnect.card.overLimit')),
    );
  };
}
