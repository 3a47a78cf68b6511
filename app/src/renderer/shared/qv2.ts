// The calls to the main process. `qv2` has those for the whole account and this computer. The calls of a business are a
// separate object, so that all steps of an action go to the business in which it began. Use `ctx.qv2` in a screen;
// `qv2OfOpenBusiness()` in the window, once when a view is built or an action begins; `qv2In(id)` for any other
// business. `tools/late-business.mjs` finds calls of `qv2OfOpenBusiness()` after an `await`.
import type { BusinessCalls, Qv2 } from '../../shared/channels.ts';

interface Bridge {
  qv2: Qv2 & { inBusiness(id: string, visit?: string): BusinessCalls };
}

const bridge = () => (globalThis as unknown as Bridge).qv2;

/** The calls to the main process that need no business. A proxy, since tests set `globalThis.qv2` after the import. */
export const qv2 = new Proxy({} as Qv2, {
  has: (_, name) => name in bridge(),
  get: (_, name) => Reflect.get(bridge() ?? {}, name),
});

const calls = new Map<string, BusinessCalls>();

/** The calls to the main process for one business. They stay with this business even when another one is opened. */
export function qv2In(business: string): BusinessCalls {
  const known = calls.get(business) ?? qv2OfVisit(business);
  calls.set(business, known);
  return known;
}

/** Like `qv2In`, for one opening of a screen. By `visit` the main process knows which work this opening has started. */
export const qv2OfVisit = (business: string, visit?: string): BusinessCalls =>
  bridge().inBusiness(business, visit);
