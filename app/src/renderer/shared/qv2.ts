import type { BusinessCalls, Qv2 } from '../../shared/channels.ts';
import { listeners } from './listeners.ts';

type Member = (...values: unknown[]) => unknown;
interface Group {
  [name: string]: Member | Group;
}

export interface Call {
  name: string;
  values: unknown[];
  answer: Promise<unknown>;
}

const called = listeners<Call>();

/** Told of each call as it goes out. Whoever waits for the answer here hears of it before the caller. */
export const onCall = called.add;

const bridge = () =>
  globalThis as unknown as { qv2: Group & { inBusiness(id: string, visit?: string): Group } };

/**
 * The page's only way to the main process, for what is about the whole account or this computer. The bridge publishes it
 * before the first script of the page.
 */
export const qv2 = told(() => bridge().qv2) as unknown as Qv2;

const calls = new Map<string, BusinessCalls>();

/** All that is asked about one business. Whoever holds it goes on with that business, whichever is open by then. */
export function qv2In(business: string): BusinessCalls {
  const known = calls.get(business) ?? qv2OfVisit(business);
  calls.set(business, known);
  return known;
}

/** The same for one opening of a screen, by which the main process knows what that has begun. */
export function qv2OfVisit(business: string, visit?: string): BusinessCalls {
  const members = bridge().qv2.inBusiness(business, visit);
  return told(() => members) as unknown as BusinessCalls;
}

function told(group: () => Group): Group {
  const groups = new Map<string, Group>();
  return new Proxy<Group>(
    {},
    {
      has: (_, name) => name in group(),
      get(_, name: string) {
        const member = group()?.[name];
        if (typeof member === 'object') {
          if (!groups.has(name))
            groups.set(
              name,
              told(() => group()[name] as Group),
            );
          return groups.get(name);
        }
        if (typeof member !== 'function') return member;
        return (...values: unknown[]) => {
          const answer = member(...values);
          if (answer instanceof Promise) called.tell({ name, values, answer });
          return answer;
        };
      },
    },
  );
}
