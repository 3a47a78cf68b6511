// Packs of build credits, bought once. Only one purchase can be opened at a time.
import { button } from '../../shared/element.ts';
import { dollars, formatNumber } from '../../words/figures.ts';
import { badge, h, paymentPage, repaint } from '../host/index.ts';
import { status, statusLine } from '../kits/account/index.ts';
import { openOutside } from '../kits/plan-rules/index.ts';
import { beginCreditCheckout, type CreditPack, type CreditPackList } from './routes.ts';
import type { Upgrade } from './state.ts';
import { t } from './words.ts';

export function creditPacks(up: Upgrade) {
  const { ctx } = up;
  const help = h('p.muted');
  const line = statusLine();
  const cards = h('.ns-cards', { tabIndex: -1 });
  const credits = ctx.window.wayTo('btn-credits');
  const node = h(
    '.ns-stack',
    h('h2', t('upgrade.clarity.topupTitle')),
    help,
    line,
    cards,
    credits && h('.ns-row', button('', t('credits_title'), credits)),
  );
  let offered: CreditPackList = { packs: [], expiry_months: 2 };
  const payment = paymentPage(ctx, 'credits', {
    changed: () => paint(),
    opened() {
      up.away = true;
      status(line, t('acc_upg_checkout'), 'ok');
    },
    failed: (failure) => status(line, failure),
  });

  function paint(list = offered) {
    offered = list;
    help.textContent = t('upgrade.clarity.topupHelp', { months: offered.expiry_months });
    repaint(cards, () => offered.packs.map(packCard));
  }

  const isWholeCents = (amount: number) => Math.round(amount * 1000) % 10 === 0;

  function packCard(pack: CreditPack) {
    const { id, credits, price } = pack;
    const mark = { POPULAR: 'upgrade.clarity.popular', 'BEST VALUE': 'upgrade.clarity.value' } as const;
    const known = mark[pack.badge.toUpperCase() as keyof typeof mark];
    const isOpening = payment.isOpening(id);
    const each = credits ? price / credits : 0;
    const buy = button('primary', t(isOpening ? 'billingAttention.opening' : 'upgrade.clarity.buy'), () =>
      buyCredits(id),
    );
    const amount = t('dom.upgrade.050', { n: formatNumber(credits) });
    buy.ariaBusy = isOpening ? 'true' : null;
    return h(
      'article.ns-card.ns-stack',
      h('.ns-row', h('span.ns-faint', t('upgrade.clarity.build')), known && badge(t(known), 'accent')),
      h('h3', { 'data-row-name': '' }, amount),
      h(
        'p.upgrade-price',
        h('strong', dollars(price)),
        h(
          'span.ns-faint',
          ' ',
          t('upgrade.clarity.perCredit', { price: dollars(each, isWholeCents(each) ? 2 : 3) }),
        ),
      ),
      buy,
    );
  }

  function buyCredits(id: string) {
    status(line);
    return payment.open(id, () => beginCreditCheckout(ctx, id), openOutside);
  }

  return { node, paint };
}
