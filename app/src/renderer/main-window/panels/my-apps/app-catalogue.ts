// The apps of the open business, shared by the panel and the sidebar.
import type { AppRecord } from '../../../../shared/records/panel.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { stateOfVisit } from '../../ground/place/index.ts';

interface Catalogue {
  /** The last known apps, kept after a failed read. */
  apps?: AppRecord[];
  reading?: Promise<AppRecord[]>;
  failure?: unknown;
}

const changed = listeners();

export const appCatalogue = stateOfVisit('business', (): Catalogue => ({}));
export const onAppCatalogue = changed.add;

/** Reads the apps; callers share a read that is under way. */
export function readApps(): Promise<AppRecord[]> {
  const held = appCatalogue();
  if (held.reading) return held.reading;
  const reading = (held.reading = qv2OfOpenBusiness().listApps());
  function end(outcome: Catalogue) {
    Object.assign(held, outcome, { reading: undefined });
    changed.tell();
  }
  reading.then(
    (apps) => end({ apps }),
    (failure: unknown) => end({ failure }),
  );
  held.failure = undefined;
  changed.tell();
  return reading;
}
