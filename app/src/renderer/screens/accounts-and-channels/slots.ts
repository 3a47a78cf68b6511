// How many social accounts the plan allows, and what another slot costs.
import { asNumber, asRecord, asText } from '../host/index.ts';

export type Slots = ReturnType<typeof readSlots>;

export function readSlots(entitlement: unknown) {
  const one = asRecord(entitlement);
  const [used, allowance] = [asNumber(one.used), asNumber(one.allowance)];
  const isEnforced = one.enforced === true;
  return {
    isEnforced,
    canConnect: one.can_connect === true,
    /** Whether an account can be connected without buying a slot. `can_connect` may be false though a slot is free. */
    mayConnect: !isEnforced || one.can_connect === true || used < allowance,
    used,
    allowance,
    pending: asNumber(one.pending),
    plan: asText(one.plan),
    planSlots: asNumber(one.plan_free_slots),
    purchased: asNumber(one.purchased_slots),
    offersUpgrade: one.upgrade_available === true,
    upgradePlan: asText(one.upgrade_plan_label),
    upgradeSlots: asNumber(one.upgrade_plan_slots),
    price: one.price_usd === undefined || one.price_usd === null ? 6 : asNumber(one.price_usd),
    most: asNumber(one.max_slots_per_purchase) || 10,
    isOver: one.over_limit === true,
  };
}
