// Takes the owner from a plan's button to the payment page, the portal or the changed plan, one choice at a time.
import { h, paymentPage, readFailure, type ScreenContext } from '../host/index.ts';
import {
  count,
  openOutside,
  openPortal,
  planName,
  portalRefusal,
  type PlanCatalogue,
  type PlanRecord,
} from '../kits/plan-rules/index.ts';
import { chargeBlock, summaryBox } from './price-lines.ts';
import { beginCheckout, changePlan, hasSubscription, track, type Interval } from './routes.ts';
import { currentPlan, isUpgrade, pricesOf, type Upgrade } from './state.ts';
import { t } from './words.ts';

interface Around {
  /** The plans as the platform has them now. Those on display may have been stored at an earlier visit. */
  freshCatalogue(): Promise<PlanCatalogue>;
  /** Called when the owner's plan was changed. */
  onChanged(): void;
}

export function planChoice(ctx: ScreenContext, up: Upgrade, { freshCatalogue, onChanged }: Around) {
  let isChoosing = false;
  const payment = paymentPage(ctx, 'plan', {
    changed: sayOpening,
    opened() {
      up.away = true;
      up.say(t('acc_upg_checkout'), 'ok');
    },
    failed: sayFailed,
  });
  sayOpening();

  return async function choose(pressed: PlanRecord) {
    if (isChoosing || !payment.mayOpen()) return;
    isChoosing = true;
    try {
      const plan = (await freshCatalogue()).plans.find(({ id }) => id === pressed.id);
      if (plan && plan.id !== currentPlan(up) && !ctx.signal.aborted) await take(plan);
    } catch (failure) {
      sayFailed(failure);
    } finally {
      isChoosing = false;
    }
  };

  function sayOpening() {
    if (payment.isOpening()) up.say(t('billingAttention.opening'));
  }
  function sayFailed(failure: unknown) {
    const needsCard = readFailure(failure).status === 402;
    up.say(needsCard ? t('acc_upg_billing') : failure, 'error', needsCard);
  }

  async function take(plan: PlanRecord) {
    const current = currentPlan(up);
    const isTest = !!plan.test_plan;
    if (isTest && current !== 'free' && !up.admin) return up.say(t('acc_upg_test_only'), 'error');
    up.say('');
    const billing_interval: Interval = up.annual && !isTest ? 'annual' : 'monthly';
    const event = { target_plan: plan.id, billing_interval, context: { current_plan: current } };
    track(ctx, 'plan_selected', event);

    const goesUp = isUpgrade(up, plan.id);
    const isPaid = (goesUp || (isTest && up.admin)) && (count(plan.price) ?? 0) > 0;
    if (!(await isSure(plan, isPaid, goesUp)) || ctx.signal.aborted) return;
    if (isPaid) {
      track(ctx, 'checkout_confirmed', event);
      return payment.open(plan.id, () => beginCheckout(ctx, plan.id, billing_interval), openOutside);
    }
    up.say(t('billingAttention.opening'));
    if (!goesUp && current !== 'free' && (await hasSubscription(ctx))) return leaveToPortal();
    const isLower = await changePlan(ctx, plan.id);
    up.say(t(isLower ? 'acc_upg_downgraded' : 'acc_upg_changed', { plan: planName(plan) }), 'ok');
    onChanged();
  }

  function isSure(plan: PlanRecord, isPaid: boolean, goesUp: boolean) {
    const content = h(
      '.ns-stack',
      summaryBox(plan),
      h('p', t('upgrade.clarity.reset')),
      isPaid && chargeBlock(up, plan),
    );
    return ctx.confirm(content, {
      title: t('upgrade.clarity.selection', { plan: planName(plan) }),
      ok: t(isPaid ? 'upgrade.clarity.continue' : 'upgrade.clarity.confirm'),
      cancel: t('cancel'),
      danger: !isPaid && !goesUp,
    });
  }

  /** A running subscription is downgraded in the portal of the payment provider. */
  async function leaveToPortal() {
    try {
      await openPortal(ctx);
      up.away = true;
      up.say(t('acc_plan_browser'), 'ok');
    } catch (failure) {
      up.say(portalRefusal(failure), 'error');
    }
  }
}

/** The label of a plan's button. */
export function choiceWords(up: Upgrade, plan: PlanRecord): string {
  if (plan.id === currentPlan(up)) return t('dom.upgrade.052');
  const name = planName(plan);
  if (isUpgrade(up, plan.id)) return t('upgrade.pricing.upgrade', { plan: name });
  return t(plan.elite_tier ? 'upgrade.pricing.switch' : 'upgrade.pricing.downgrade', { plan: name });
}

export const isFreePlan = (up: Upgrade, plan: PlanRecord) => {
  const prices = pricesOf(up);
  return !prices.monthly(plan) && !prices.base(plan);
};
