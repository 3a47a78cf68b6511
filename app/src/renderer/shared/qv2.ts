// `qv2` has only what is about the whole account or this computer. The calls of a business are an object of their own:
// `ctx.qv2` in a screen, `qv2Here()` in the window, taken once when a view is built or an action begins and handed on
// to each further step, and `qv2In(id)` for any other business. So all steps of an action go to the business in which
// it was begun. `tools/late-business.mjs` finds a `qv2Here()` after a wait.
import type { BusinessCalls, Qv2 } from '../../shared/channels.ts';

interface Bridge {
  qv2: Qv2 & { inBusiness(id: string, visit?: string): BusinessCalls };
}

const bridge = () => (globalThis as unknown as Bridge).qv2;

/**
 * The page's only way to the main process, for what is about the whole account or this computer. The bridge publishes it
 * before the first script of the page; without a page, as in a test, it may come later.
 */
export const qv2 = new Proxy({} as Qv2, {
  has: (_, name) => name in bridge(),
  get: (_, name) => Reflect.get(bridge() ?? {}, name),
});

const calls = new Map<string, BusinessCalls>();

/** All that is asked about one business. Whoever holds it goes on with that business, whichever is open by then. */
export function qv2In(business: string): BusinessCalls {
  const known = calls.get(business) ?? qv2OfVisit(business);
  calls.set(business, known);
  return known;
}

/** The same for one opening of a screen, by which the main process knows what that has begun. */
export const qv2OfVisit = (business: string, visit?: string): BusinessCalls =>
  bridge().inBusiness(business, visit);
