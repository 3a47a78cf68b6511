// The card at the foot of the sidebar with the plan and the remaining credits. Once closed, the card returns only when
// credits run low or the payment needs attention.
import { newest } from '../../../../shared/late-answers.ts';
import type { AccountPlanSummary } from '../../../../shared/records/basics.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { meter } from '../../../controls/meter.ts';
import { $, button, el } from '../../../shared/element.ts';
import { creditLevel } from '../../../shared/credit-level.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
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
const begin = newest();
let showInCard: ((summary: AccountPlanSummary) => void) | undefined;

export function startPlanCard() {
  // waits until the chat is ready, without delaying it
  whenSignedIn(() => void paintPlan(), { afterMainView: true });
  document.addEventListener('visibilitychange', lookIfDue);
}

/** Reads the plan again and updates the card, or hides it if that fails. Call it when the plan may have changed. */
export async function paintPlan(): Promise<void> {
  await Promise.allSettled([underWay]); // an answer on its way may still hold the old plan
  await Promise.allSettled([readPlan()]);
}

/** Reads the plan and updates the card. Calls made during a read share its answer. */
export function readPlan(): Promise<AccountPlanSummary> {
  return (underWay ??= askAndShow().finally(() => (underWay = undefined)));
}

/** The platform's name for the plan once it is known; until then a name made from the id in `plan`. */
export const accountPlanName = (plan: string) => wordedName || planLabel(plan);

async function askAndShow() {
  isDue = false;
  clearTimeout(nextLook);
  nextLook = setTimeout(() => {
    isDue = true;
    lookIfDue();
  }, freshFor);
  const isWanted = begin();
  try {
    const summary = await qv2OfOpenBusiness().accountPlan();
    if (isWanted()) showPlan(summary);
    return summary;
  } catch (failure) {
    if (isWanted()) $('plan-card').hidden = true;
    throw failure;
  }
}

/** Updates the card with a plan that another view has read, so that both show the same plan. */
export function showPlan(summary: AccountPlanSummary) {
  begin(); // an answer that is still on its way is older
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
    () => t('upgrade'),
    () => runChoice('btn-plan-upgrade'),
  );
  upgrade.id = 'btn-plan-upgrade';
  const invite = button('tiny-btn', () => t('invite'), openInvite);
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
