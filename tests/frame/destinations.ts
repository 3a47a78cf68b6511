// The window's destinations from outside: which are offered, and stand-ins for those that aren't.
import { destinationIds, type DestinationId } from '../../app/src/renderer/shared/destination-ids.ts';
import type { PracticeApp } from '../support/practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

interface WithDestinations {
  destinations: { has(id: DestinationId): boolean; offer(id: DestinationId, open: () => unknown): void };
}

export function unoffered({ page }: App): Promise<DestinationId[]> {
  return page.evaluate(
    (ids) => ids.filter((id) => !(window as unknown as WithDestinations).destinations.has(id)),
    [...destinationIds],
  );
}

/** Offers what nothing offers; the answer reads which of these were gone to since. The way to `failing` fails. */
export async function standInForUnoffered(app: App, failing?: DestinationId) {
  const goneTo = await app.page.evaluateHandle(
    ({ ids, failing }) => {
      const all: DestinationId[] = [];
      for (const id of ids) {
        (window as unknown as WithDestinations).destinations.offer(id, async () => {
          if (id === failing) throw new Error('It leads nowhere');
          all.push(id);
        });
      }
      return all;
    },
    { ids: await unoffered(app), failing },
  );
  return () => goneTo.jsonValue();
}
