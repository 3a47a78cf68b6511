// What the plan screen and the upgrade screen share: the plans, their prices and features, and the finder, which
// recommends a plan.
import { firstPlanWith, planRank } from './catalogue.ts';
import { capabilityRows } from './comparison.ts';
import {
  agentSteps,
  agentWorkOptions,
  defaultAnswers,
  emailSteps,
  reasonsFor,
  recommendPlan,
} from './finder.ts';
import { pricing } from './pricing.ts';

export * from './catalogue.ts';
export * from './comparison.ts';
export * from './finder.ts';
export * from './payment-pages.ts';
export * from './pricing.ts';
export { planWords } from './words.ts';

/**
 * Offers the rules to a check that isn't part of this code: it is run from outside the app, and compares the rules with
 * the website's. Nothing in the app uses this object.
 */
Object.assign(globalThis, {
  accountPlanLogic: {
    pricing,
    recommendPlan,
    reasonsFor,
    agentWorkOptions,
    emailSteps,
    agentSteps,
    defaultAnswers,
    capabilityRows,
    firstPlanWith,
    planRank,
  },
});
