// The owner's plan, and their invitation to others.
import './plan.css';

export { openInvite } from './invite.ts';
export { accountPlanName, paintPlan, readPlan, showPlan, startPlanCard } from './plan-card.ts';
export { creditsLeft, planLabel, planName } from './plan-name.ts';
