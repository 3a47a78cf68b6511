// Tabs for what the owner can buy (plans, credit packs, email, WhatsApp), for finding the right plan, and for a FAQ.
import './upgrade.css';
import { SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';
import { loadingNote } from '../../controls/load-notes.ts';
import { outcomeBar } from '../../controls/outcome-bar.ts';
import { button } from '../../shared/element.ts';
import { h, openAddress, skeletons, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { status, statusLine, tabs } from '../kits/account/index.ts';
import { catalogueRead } from './catalogue-read.ts';
import { planChoice } from './choosing.ts';
import { creditPacks } from './credit-packs.ts';
import { planFinder } from './finder-tab.ts';
import { planCards } from './plan-cards.ts';
import { emailProduct, pricingQuestions, whatsappProduct } from './products.ts';
import { isAdministrator, readPacks, type CreditPackList } from './routes.ts';
import type { Upgrade } from './state.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const A_MINUTE = 60_000;

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const line = statusLine();
  const billing = button('', t('accountSidebar.billing'), () => ctx.window.openScreen('plan'));
  billing.hidden = true;

  const up: Upgrade = {
    ctx,
    annual: false,
    elite: '',
    details: false,
    fit: '',
    admin: false,
    away: false,
    say(text, kind = '', withBilling = false) {
      status(line, text, kind);
      billing.hidden = !withBilling;
    },
    choose: (plan) => choose(plan),
  };
  const catalogue = catalogueRead(ctx, (answer) => {
    up.data = answer;
    for (const part of [cards, finder, email, questions]) part.paint();
    catalogue.paintParts();
  });
  const choose = planChoice(ctx, up, {
    freshCatalogue: catalogue.fresh,
    onChanged() {
      void catalogue.reload();
      void ctx.window.paintPlan();
    },
  });

  const cards = planCards(up);
  const finder = planFinder(up, {
    onFit(plan) {
      up.fit = plan?.id ?? '';
      if (plan?.elite_tier) up.elite = plan.id;
      cards.paint();
    },
    showCard(plan) {
      sections.select('plans');
      cards.show(plan);
    },
  });
  const packs = creditPacks(up);
  const email = emailProduct(up);
  const questions = pricingQuestions(up);

  const loading = () => loadingNote();
  const sections = tabs(
    [
      { id: 'plans', label: t('upgrade.products.platform'), paint: (panel) => panel.append(...plansTab()) },
      {
        id: 'calc',
        label: t('upgrade.calc.title'),
        paint: (panel) => panel.append(catalogue.part(finder.node, loading())),
      },
      { id: 'credits', label: t('upgrade.clarity.buy'), paint: (panel) => panel.append(packs.node) },
      {
        id: 'email',
        label: t('upgrade.products.email'),
        paint: (panel) => panel.append(catalogue.part(email.node, loading())),
      },
      {
        id: 'whatsapp',
        label: t('upgrade.products.whatsapp'),
        paint: (panel) => panel.append(whatsappProduct(up)),
      },
      {
        id: 'faq',
        label: t('upgrade.faq.title'),
        paint: (panel) => panel.append(catalogue.part(questions.node, loading())),
      },
    ],
    ({ id }) => id === 'calc' && up.data && finder.paint(), // the billing interval may have changed
  );
  const creditsTab = sections.node.querySelector<HTMLElement>('[data-tab=credits]')!;
  const said = outcomeBar(line, billing);
  said.classList.add('upgrade-say', 'ns-row');
  sections.node.children[1]!.prepend(said);

  function plansTab() {
    const findPlan = button('ghost', t('upgrade.calc.link'), () => sections.select('calc'));
    return [
      h(
        '.ns-stack',
        h('h2', t('upgrade.clarity.title')),
        h('p.muted', t('upgrade.clarity.intro')),
        h('.ns-row', cards.interval, h('.ns-row.ns-end', findPlan)),
        cards.annualNote,
        catalogue.part(cards.grid, skeletons(3)),
        doneForYou(ctx),
        hosting(),
      ),
    ];
  }

  function showPacks(list: CreditPackList) {
    creditsTab.hidden = !list.packs.length;
    if (creditsTab.hidden && sections.current() === 'credits') sections.select('plans');
    packs.paint(list);
  }
  showPacks({ packs: [], expiry_months: 2 });
  const loadPacks = () =>
    ctx
      .cached('packs', () => readPacks(ctx), showPacks)
      .catch(() => !ctx.signal.aborted && showPacks({ packs: [], expiry_months: 2 }));

  function refresh() {
    ctx.forget('packs');
    return Promise.all([catalogue.reload(), loadPacks()]);
  }

  void catalogue.load();
  void loadPacks();
  isAdministrator(ctx).then(
    (isAdmin) => (up.admin = isAdmin),
    () => {}, // if the role can't be read, the owner counts as no administrator
  );
  ctx.whenOutdated((hasReturned) => {
    if (!hasReturned || !up.away) return;
    up.away = false;
    void refresh();
    void ctx.window.paintPlan();
  });
  ctx.every(A_MINUTE, () => {
    if (up.data?.plans.some(({ discount }) => discount?.show_countdown)) cards.paintPrices();
  });

  root.append(h('.ns-page.wide', sections.node));
  return { refresh, placeOf: sections.current };
}

const doneForYou = ({ lang }: ScreenContext) =>
  h(
    'section.ns-card.ns-row',
    h('p.ns-grow', t('upgrade.pricing.dfyIntro')),
    button('', t('upgrade.pricing.dfyAction'), () =>
      openAddress(`/done-for-you/build?email_lang=${encodeURIComponent(lang)}`),
    ),
  );

const hosting = () =>
  h(
    'section.ns-card.ns-stack',
    h('h3', t('hosting.included')),
    h('p', t('hosting.shared'), ' ', h('bdi', SUPPORT_MAILBOX)),
    h(
      'details.upgrade-more',
      h('summary', t('hosting.details')),
      h('p', t('hosting.storageDetail')),
      h('p', t('hosting.trafficDetail')),
      h('p', t('hosting.periodDetail')),
    ),
  );
