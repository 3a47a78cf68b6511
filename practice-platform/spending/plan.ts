// The owners' plan and its credits.
import { timeIn } from '../server/routes.ts';

export type Plan = ReturnType<typeof planAtStart>;

export const planAtStart = () => ({
  balance: 3480,
  included: 5000,
  renews: timeIn(18 * 24),
  attention: false,
});
