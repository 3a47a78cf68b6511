import type { AppRecord } from '../../../../shared/records/panel.ts';
import { searchable } from '../../../words/searchable.ts';

/** The apps that contain the search text, the last changed first; apps without a date come last. */
export function findApps(apps: AppRecord[], searchText: string): AppRecord[] {
  const query = searchable(searchText).trim();
  const changed = (app: AppRecord) => app.updated_date || app.updated_at || '';
  return apps
    .filter(({ name, tagline, description }) =>
      searchable([name, tagline, description].join(' ')).includes(query),
    )
    .sort((one, other) => changed(other).localeCompare(changed(one)));
}
