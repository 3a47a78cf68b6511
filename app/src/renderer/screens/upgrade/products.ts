// Email and WhatsApp marketing, what the plans include of them, and common questions about prices.
import { busyButton } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { formatNumber } from '../../words/figures.ts';
import { fill, h, openAddress, repaint } from '../host/index.ts';
import { firstPlanWith, planName, type PlanRecord } from '../kits/plan-rules/index.ts';
import { gigabytes } from './comparison.ts';
import { currentPlan, type Upgrade } from './state.ts';
import { t } from './words.ts';

const WHATSAPP_PRICING = 'https://business.whatsapp.com/products/platform-pricing';

const settingsPage = (section: string, lang: string) =>
  `/audiences/settings?section=${section}&email_lang=${encodeURIComponent(lang)}`;

const productCard = (title: string, text: string, action: string, address: string) =>
  h(
    'section.ns-card.ns-stack',
    h('h3', title),
    h('p', text),
    h(
      '.ns-row',
      button('', action, () => openAddress(address)),
    ),
  );

const disclosure = (summary: string, ...lines: string[]) =>
  h(
    'details.upgrade-more',
    h('summary', summary),
    lines.map((line) => h('p', line)),
  );

export function emailProduct(up: Upgrade) {
  const table = h('.upgrade-allowances', { tabIndex: -1 });
  const node = h(
    '.ns-stack',
    h('h2', t('upgrade.products.email')),
    h('p.muted', t('upgrade.products.emailDescription')),
    productCard(
      t('upgrade.products.emailIncluded'),
      t('upgrade.products.emailSetup'),
      t('upgrade.products.connectSender'),
      settingsPage('email', up.ctx.lang),
    ),
    h('section.ns-card.ns-stack', h('h3', t('upgrade.products.monthlyAllowance')), table),
    disclosure(
      t('upgrade.clarity.details'),
      t('upgrade.products.emailLimits'),
      t('upgrade.products.otherProviders'),
    ),
  );

  function paint() {
    const plans = (up.data?.plans ?? []).filter((plan) => !plan.test_plan && plan.email_allowance);
    const columns = [
      'upgrade.products.plan',
      'upgrade.products.recipients',
      'upgrade.products.volume',
    ] as const;
    repaint(table, () =>
      plans.length
        ? h(
            'table',
            h(
              'thead',
              h(
                'tr',
                columns.map((key) => h('th', t(key))),
                h('td'),
              ),
            ),
            h('tbody', plans.map(allowanceRow)),
          )
        : h('p.muted', t('upgrade.products.unavailable')),
    );
  }

  function allowanceRow(plan: PlanRecord) {
    const { monthly_recipients, monthly_bytes } = plan.email_allowance ?? {};
    const isCurrent = plan.id === currentPlan(up);
    const tier = plan.elite_tier ? ` · ${plan.id.replace('elite_', '')}` : '';
    const choose = busyButton(
      'tiny-btn',
      t(isCurrent ? 'upgrade.products.current' : 'upgrade.products.choose'),
      () => up.choose(plan),
    );
    choose.disabled = isCurrent;
    return h(
      'tr',
      { class: isCurrent && 'current' },
      h('th', { scope: 'row', 'data-row-name': '' }, h('bdi', planName(plan) + tier)),
      h('td', formatNumber(monthly_recipients ?? 0)),
      h('td', h('bdi', { dir: 'ltr' }, gigabytes(monthly_bytes ?? 0))),
      h('td', choose),
    );
  }

  return { node, paint };
}

export const whatsappProduct = ({ ctx }: Upgrade) =>
  h(
    '.ns-stack',
    h('h2', t('upgrade.products.whatsapp')),
    h('p.muted', t('upgrade.products.whatsappDescription')),
    h(
      '.ns-cards',
      productCard(
        t('upgrade.clarity.included'),
        t('upgrade.products.whatsappSetup'),
        t('upgrade.products.connectWhatsApp'),
        settingsPage('connections', ctx.lang),
      ),
      productCard(
        t('upgrade.clarity.extra'),
        t('upgrade.products.whatsappCharges'),
        t('upgrade.products.whatsappPricing'),
        WHATSAPP_PRICING,
      ),
    ),
    h('p.muted', t('upgrade.products.whatsappLimits')),
  );

const FAQ = ['price', 'credits', 'agents', 'usage', 'domain', 'setup', 'cancel', 'unused'] as const;

export function pricingQuestions(up: Upgrade) {
  const list = h('div');
  const node = h(
    '.ns-stack',
    h('h2', t('upgrade.faq.title')),
    list,
    h(
      '.ns-row',
      button('', t('upgrade.faq.terms'), () => openAddress('/terms')),
    ),
  );

  function paint() {
    const withDomain = firstPlanWith(up.data?.plans ?? [], 'custom_domain');
    const screens = { usage: t('accountSidebar.creditUsage'), cancel: t('accountSidebar.billing') };
    fill(
      list,
      FAQ.filter((id) => id !== 'domain' || withDomain).map((id) =>
        disclosure(
          t(`upgrade.faq.q.${id}`),
          t(`upgrade.faq.a.${id}`, {
            screen: id === 'usage' || id === 'cancel' ? screens[id] : undefined,
            plan: withDomain && planName(withDomain),
          }),
        ),
      ),
    );
  }

  return { node, paint };
}
