// Each owner's plan. Every answer that names a plan, a balance or a payment uses this record.
import { timeIn } from '../server/routes.ts';

export interface Plan {
  id: string;
  label: string;
  balance: number;
  included: number;
  /** When the subscription renews. Empty without a subscription, like `status`. */
  renews: string;
  status: string;
  interval: 'monthly' | 'annual';
  /** Amount of the next charge in US dollars. */
  renewal: number;
  /** Whether the owner is a customer at the payment provider. */
  isCustomer: boolean;
  /** True after a failed payment. */
  attention: boolean;
}

const business = (): Plan => ({
  id: 'business',
  label: 'Business',
  balance: 3480,
  included: 5000,
  renews: timeIn(18 * 24),
  status: 'active',
  interval: 'monthly',
  renewal: 79,
  isCustomer: true,
  attention: false,
});

const free = (): Plan => ({
  id: 'free',
  label: 'Free',
  balance: 64,
  included: 100,
  renews: '',
  status: '',
  interval: 'monthly',
  renewal: 0,
  isCustomer: false,
  attention: false,
});

export type Plans = ReturnType<typeof openPlans>;

/** The first owner has a paid plan, all others start with the free one. */
export function openPlans() {
  const plans = new Map<string, Plan>();
  return {
    /** The stored record itself, not a copy: changes to it are kept. */
    planOf({ id }: { id: string }): Plan {
      const plan = plans.get(id) ?? (id === 'owner-dana' ? business() : free());
      plans.set(id, plan);
      return plan;
    },
  };
}
