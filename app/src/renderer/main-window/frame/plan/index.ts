// The plan that the owner has with the platform, with its credits, and the dialog for inviting others.
import './plan.css';

export { openInvite } from './invite.ts';
export { accountPlanName, paintPlan, readPlan, showPlan, startPlanCard } from './plan-card.ts';
export { creditsLeft, planLabel, planName } from './plan-name.ts';
