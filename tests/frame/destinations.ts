// The window's destinations from outside: which are offered, and stand-ins for those that aren't.
import { destinationIds, type DestinationId } from '../../app/src/renderer/shared/destination-ids.ts';
import type { PracticeApp } from '../support/practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

interface WithDestinations {
  destinations: {
    has(id: DestinationId): boolean;
    offer(id: DestinationId, open: () => unknown): void;
    go(id: DestinationId): unknown;
  };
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
      const { destinations } = window as unknown as WithDestinations;
      for (const id of ids) destinations.offer(id, async () => void all.push(id));
      const { go } = destinations;
      destinations.go = (id) => (id === failing ? Promise.reject(new Error('It leads nowhere')) : go(id));
      return all;
    },
    { ids: await unoffered(app), failing },
  );
  return () => goneTo.jsonValue();
}
