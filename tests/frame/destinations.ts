// Helpers for the places that the window's menu leads to, such as panels and settings.
import { destinationIds, type DestinationId } from '../../app/src/renderer/commands.ts';
import type { PracticeApp } from '../support/practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

interface WithDestinations {
  destinations: {
    has(id: DestinationId): boolean;
    go(id: DestinationId): unknown;
  };
}

export function unoffered({ page }: App): Promise<DestinationId[]> {
  return page.evaluate(
    (ids) => ids.filter((id) => !(window as unknown as WithDestinations).destinations.has(id)),
    destinationIds,
  );
}

export function breakWayTo({ page }: App, broken: DestinationId) {
  return page.evaluate((broken) => {
    const { destinations } = window as unknown as WithDestinations;
    const { go } = destinations;
    destinations.go = (id) => (id === broken ? Promise.reject(new Error('It leads nowhere')) : go(id));
  }, broken);
}
