// Plan and usage: the owner's plan, the credits left, and buttons to the pages where they pay.
import './plan.css';
import type { AccountPlanSummary } from '../../../shared/records/basics.ts';
import { busyButton, whileBusy } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import { fill, h, loadedView, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { status, statusLine, tabs } from '../kits/account/index.ts';
import { openPortal, portalRefusal } from '../kits/plan-rules/index.ts';
import { cancelRenewal } from './cancel-renewal.ts';
import { billingHistory } from './history.ts';
import { planHead } from './plan-head.ts';
import { readBilling, type BillingStatus } from './routes.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  let account: AccountPlanSummary | undefined;
  let billing: BillingStatus | undefined;
  /** Whether a page of the payment provider was opened. Everything is then read again when the owner returns. */
  let away = false;

  const line = statusLine();
  const choosePlan = button('', t('billingPage.choosePlan'), () => ctx.window.openScreen('upgrade'));
  choosePlan.hidden = true;
  function say(text: string, kind: '' | 'ok' | 'error' = '') {
    choosePlan.hidden = true;
    status(line, text, kind);
  }

  /** Opens the payment portal. The caller marks the button as busy. */
  async function openPortalFrom(pressed: HTMLElement) {
    say('');
    const words = pressed.textContent;
    fill(pressed, t('billingAttention.opening'));
    try {
      await openPortal(ctx);
      away = true;
      say(t('acc_plan_browser'), 'ok');
    } catch (failure) {
      say(portalRefusal(failure), 'error');
      choosePlan.hidden = false;
    } finally {
      fill(pressed, words);
    }
  }

  const head = planHead(ctx, openPortalFrom);
  const summary = loadedView(ctx, {
    key: 'account',
    load: () => ctx.qv2.accountPlan(),
    paint(answer, remembered) {
      account = answer;
      if (!remembered) ctx.window.showPlan(answer);
      return head.paint(answer, billing);
    },
    failed: t('plan_load_failed'),
  });

  const cancel = cancelRenewal(ctx, (hasEnded) => {
    if (billing)
      takeBilling({
        ...billing,
        subscription_status: hasEnded ? 'canceled' : billing.subscription_status,
        customer_linked: false,
      });
    ctx.forget('billing');
    void load();
  });

  function takeBilling(answer: BillingStatus) {
    billing = answer;
    cancel.follow(answer);
    if (account) head.paint(account, answer);
  }

  /** If this fails, only the next charge and the cancel button are missing. */
  const loadBilling = () => ctx.cached('billing', () => readBilling(ctx), takeBilling).catch(() => {});

  const manage = busyButton('', t('billingPage.manageSubscription'), () => openPortalFrom(manage));
  /** Opens the portal with the owner's invoices. Selects the first tab, where a message says whether that worked. */
  function openInvoices() {
    sections.select('plan');
    return whileBusy(manage, () => openPortalFrom(manage));
  }
  const history = billingHistory(ctx, openInvoices);

  function planPanel() {
    const credits = ctx.window.wayTo('btn-credits');
    return [
      h(
        'section.ns-card.ns-stack',
        summary.node,
        h(
          '.ns-row',
          button('primary', t('accountSidebar.upgradePlan'), () => ctx.window.openScreen('upgrade')),
          credits && button('', t('credits_title'), credits),
        ),
      ),
      h(
        'section.ns-card.ns-stack',
        h(
          '.ns-row',
          h(
            '.ns-grow',
            h('h2.plan-heading', t('billingPage.managementTitle')),
            h('p.muted', t('billingPage.managementSubtitle')),
          ),
          h('.ns-row.ns-end', cancel.node, manage),
        ),
        h('.plan-say.ns-row', line, choosePlan),
        cancel.line,
      ),
    ];
  }

  const sections = tabs([
    {
      id: 'plan',
      label: t('plan_manage'),
      paint: (panel) => panel.append(h('.ns-stack', planPanel())),
    },
    {
      id: 'history',
      label: t('billingPage.historyTitle'),
      paint: (panel) => panel.append(h('p.muted', t('billingPage.subtitle')), history.node),
    },
  ]);

  const load = () => Promise.all([summary.reload(), loadBilling(), history.reload()]);
  function refresh() {
    ctx.forget('billing');
    return load();
  }
  ctx.whenOutdated((hasReturned) => {
    if (!hasReturned || !away) return;
    away = false;
    void refresh();
  });

  void loadBilling();
  root.append(h('.ns-page', sections.node));
  return { refresh };
}
