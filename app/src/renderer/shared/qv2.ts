import type { Qv2 } from '../../shared/channels.ts';
import { listeners } from './listeners.ts';

type Call = (...values: unknown[]) => unknown;
interface Group {
  [name: string]: Call | Group;
}

const carriedOut = listeners<{ name: string; values: unknown[] }>();

/** Told of each call that went well, with what the page has sent. */
export const onCarriedOut = carriedOut.add;

/** The page's only way to the main process. The bridge publishes it before the first script of the page. */
export const qv2 = told(() => (globalThis as unknown as { qv2: Group }).qv2) as unknown as Qv2;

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
          if (answer instanceof Promise)
            answer.then(
              () => carriedOut.tell({ name, values }),
              () => {}, // whoever has called hears of it
            );
          return answer;
        };
      },
    },
  );
}
