// The plans as cards. The tiers of the largest plan share one card.
import { busyButton } from '../../controls/busy-button.ts';
import { choiceButtons } from '../../controls/choice-buttons.ts';
import { button } from '../../shared/element.ts';
import { dollars, formatNumber } from '../../words/figures.ts';
import { badge, emptyNote, fill, h, repaint, type Child } from '../host/index.ts';
import { field } from '../kits/account/index.ts';
import { planName, type PlanRecord } from '../kits/plan-rules/index.ts';
import { choiceWords, isFreePlan } from './choosing.ts';
import { matrix } from './comparison.ts';
import { offerLines, perMonth, priceLine, summaryBox, yearLines } from './price-lines.ts';
import { currentPlan, isUpgrade, pricesOf, type Upgrade } from './state.ts';
import { t } from './words.ts';

const INTERVALS = ['monthly', 'annual'] as const;

interface Card {
  node: HTMLElement;
  paintPrice(): void;
  openDetails(): void;
}

export function planCards(up: Upgrade) {
  const grid = h('.upgrade-cards', { tabIndex: -1 });
  const annualNote = h('p.muted', t('upgrade.clarity.annual'));
  const saving = button('ghost', '', () => setAnnual(true));
  const toggle = choiceButtons(
    { class: 'segmented', name: () => t('upgrade_interval') },
    INTERVALS,
    (interval) =>
      button('', t(interval === 'annual' ? 'dom.upgrade.004' : 'dom.upgrade.003'), () =>
        setAnnual(interval === 'annual'),
      ),
  );
  const interval = h('.ns-row', { hidden: true }, toggle.node, saving);
  annualNote.hidden = true;
  let cards: Card[] = [];

  /** Changes only the prices, so that opened comparisons stay as they are. */
  function setAnnual(annual: boolean) {
    if (annual === up.annual) return;
    up.annual = annual;
    paintPrices();
  }

  function paintPrices() {
    toggle.mark(up.annual ? 'annual' : 'monthly');
    fill(saving, t('upgrade.clarity.savings', { percent: Math.round(pricesOf(up).discount * 100) }));
    annualNote.hidden = !up.annual;
    for (const card of cards) card.paintPrice();
  }

  function paint() {
    const plans = up.data?.plans ?? [];
    const tiers = plans.filter(({ elite_tier }) => elite_tier);
    if (!up.elite && currentPlan(up).startsWith('elite_')) up.elite = currentPlan(up);
    const shown = tiers.find(({ id }) => id === up.elite) ?? tiers[0];
    interval.hidden = !plans.length;
    repaint(grid, () => {
      cards = [...plans.filter(({ elite_tier }) => !elite_tier), ...(shown ? [shown] : [])].map((plan) =>
        planCard(plan, plan === shown ? tiers : []),
      );
      return cards.length
        ? cards.map(({ node }) => node)
        : emptyNote(t('upgrade_no_plans'), t('upgrade_no_plans_hint'));
    });
    paintPrices();
  }

  /** `tiers` is empty for all cards except the elite card. */
  function planCard(plan: PlanRecord, tiers: PlanRecord[]): Card {
    const isElite = tiers.length > 0;
    const current = currentPlan(up);
    const isCurrentPlan = plan.id === current;
    const isCurrent = isCurrentPlan || (isElite && current.startsWith('elite_'));
    const isFit = plan.id === up.fit;
    const offer = h('div');
    const price = h('.upgrade-prices');
    const chooser = isElite && tierChooser(plan, tiers);
    const choose = busyButton(isUpgrade(up, plan.id) ? 'primary' : '', choiceWords(up, plan), () =>
      up.choose(plan),
    );
    choose.disabled = isCurrentPlan;

    const comparison = h('.upgrade-matrix');
    const details = h('details', h('summary', t('upgrade.clarity.details')), comparison);
    details.ontoggle = () => showDetails(details.open);
    function openDetails() {
      if (up.details && !comparison.firstChild) fill(comparison, matrix(plan));
      details.open = up.details;
    }
    openDetails();

    const node = h(
      'article.ns-card.upgrade-card',
      {
        class: [isCurrent && 'current', isFit && 'fit'].filter(Boolean).join(' '),
        dataset: { plan: isElite ? 'elite' : plan.id },
        ariaLabel: planName(plan),
      },
      // every card has the same number of parts, so that they align across cards
      h(
        '.ns-row',
        h('h3', h('bdi', planName(plan))),
        cardBadge(plan, isCurrent, isElite),
        isFit && badge(t('upgrade.calc.cardFit'), 'ok'),
        isElite && h('p.ns-faint', t('dom.upgrade.049')),
      ),
      offer,
      price,
      chooser || h('div'),
      summaryBox(plan),
      choose,
      details,
    );

    function paintPrice() {
      const isFree = !isElite && isFreePlan(up, plan);
      const isYearly = up.annual && !isFree && !plan.id.startsWith('elite_test_');
      fill(offer, offerLines(up, plan, true));
      fill(price, priceLine(up, plan, isFree), isYearly && yearLines(up, plan));
      if (chooser) nameTiers(chooser, tiers);
    }
    return { node, paintPrice, openDetails };
  }

  /** Opens or closes the list of what a plan includes, on all cards at once. */
  function showDetails(open: boolean) {
    if (open === up.details) return;
    up.details = open;
    for (const card of cards) card.openDetails();
  }

  function tierChooser(shown: PlanRecord, tiers: PlanRecord[]) {
    const select = h('select', {
      'data-passing': '',
      onchange() {
        up.elite = select.value;
        paint();
      },
    });
    fill(
      select,
      tiers.map(({ id }) => h('option', { value: id, selected: id === shown.id })),
    );
    return field(t('dom.upgrade.010'), select);
  }

  function nameTiers(chooser: HTMLElement, tiers: PlanRecord[]) {
    const prices = pricesOf(up);
    for (const [at, option] of [...chooser.querySelectorAll('option')].entries()) {
      const tier = tiers[at]!;
      const cost = tier.id.startsWith('elite_test_')
        ? dollars(Math.round(tier.price ?? 1))
        : perMonth(prices.display(prices.monthly(tier)));
      const credits = t('dom.upgrade.050', { n: formatNumber(tier.credits ?? 0) });
      option.text = `${cost} - ${credits}${tier.id === currentPlan(up) ? ` ${t('dom.upgrade.051')}` : ''}`;
    }
  }

  return {
    grid,
    interval,
    annualNote,
    paint,
    /** Called regularly to update the countdowns. */
    paintPrices,
    show(plan: PlanRecord) {
      const name = plan.elite_tier ? 'elite' : plan.id;
      const card = cards.find(({ node }) => node.dataset.plan === name)?.node;
      card?.scrollIntoView({ block: 'center' });
    },
  };
}

function cardBadge({ id }: PlanRecord, isCurrent: boolean, isElite: boolean): Child {
  if (isCurrent) return badge(t('dom.upgrade.048'));
  if (isElite) return badge(t('creativeGen.siteImages.recommended'), 'accent');
  return id === 'enterprise' && badge(t('dom.upgrade.045'), 'accent');
}
