// The plan and the credits left, at the foot of the sidebar. Once closed it comes back only when the owner is needed.
import type { AccountPlanSummary } from '../../../../shared/records/basics.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { meter } from '../../../controls/meter.ts';
import { $, button, el } from '../../../shared/element.ts';
import { creditLevel } from '../../../shared/credit-level.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { destinations } from '../../ground/layout/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { runChoice } from '../navigation/index.ts';
import { openInvite } from './invite.ts';
import { creditsLeft, planLabel, planName } from './plan-name.ts';

const closedKey = 'qv.planCard.closed';
const freshFor = 5 * 60_000;

let underWay: Promise<AccountPlanSummary> | undefined;
let nextLook: ReturnType<typeof setTimeout> | undefined;
let isDue = false;
let wordedName: string | undefined;
let showInCard: ((summary: AccountPlanSummary) => void) | undefined;

export function startPlanCard() {
  // after the steps that the chat waits for, and without holding any up
  whenSignedIn(() => void paintPlan(), { wait: true });
  document.addEventListener('visibilitychange', lookIfDue);
}

/** For whoever has changed the plan. A plan that can't be read hides the card. */
export async function paintPlan(): Promise<void> {
  await Promise.allSettled([underWay]); // it may answer the plan from before the change
  await Promise.allSettled([readPlan()]);
}

/** Shares an answer that is under way. The card follows it, whoever asked. */
export function readPlan(): Promise<AccountPlanSummary> {
  return (underWay ??= askAndShow().finally(() => (underWay = undefined)));
}

/** As the platform words it, once the card has read that; until then `plan`, its id, in words. */
export const accountPlanName = (plan: string) => wordedName || planLabel(plan);

async function askAndShow() {
  isDue = false;
  clearTimeout(nextLook);
  nextLook = setTimeout(() => {
    isDue = true;
    lookIfDue();
  }, freshFor);
  try {
    const summary = await qv2Here().accountPlan();
    showPlan(summary);
    return summary;
  } catch (failure) {
    $('plan-card').hidden = true;
    throw failure;
  }
}

/** For whoever has just read it elsewhere, so that the card beside it says the same. */
export function showPlan(summary: AccountPlanSummary) {
  wordedName = summary.planLabel;
  (showInCard ??= buildCard())(summary);
}

function lookIfDue() {
  if (isDue && !document.hidden) void paintPlan();
}

function buildCard() {
  const card = $('plan-card');
  const name = el('bdi', 'plan-name');
  const credits = el('span', 'plan-credits');
  const bar = meter(() => t('set_agent_credits'));
  const payment = el('span', 'plan-payment', () => t('plan_attention'));
  const area = button('plan-open', undefined, () => runChoice('btn-plan'));
  area.append(name, credits, bar.element, payment);

  const hide = iconButton('close', () => t('plan_hide'), close, 12);
  hide.classList.add('plan-close');
  const upgrade = button(
    'tiny-btn',
    () => t('plan_upgrade'),
    () => runChoice('btn-plan-upgrade'),
  );
  upgrade.id = 'btn-plan-upgrade';
  const invite = button('tiny-btn', () => t('share_button'), openInvite);
  invite.id = 'btn-invite';
  const actions = el('div', 'plan-actions');
  actions.append(upgrade, invite);
  card.append(area, hide, actions);

  function showWays() {
    area.disabled = !destinations.has('btn-plan');
    upgrade.hidden = !destinations.has('btn-plan-upgrade');
  }
  showWays();
  destinations.onOffered(showWays);

  return (summary: AccountPlanSummary) => {
    const { percent, isLow } = creditLevel(summary);
    localize(name, () => planName(summary));
    localize(credits, () => creditsLeft(summary.balance));
    bar.show(percent);
    payment.hidden = !summary.attention;
    card.classList.toggle('low', isLow);
    card.classList.toggle('attention', summary.attention);
    card.hidden = storedChoice(closedKey) === '1' && !isLow && !summary.attention;
  };
}

function close() {
  storeChoice(closedKey, '1');
  $('plan-card').hidden = true;
  $('btn-settings').focus();
}
