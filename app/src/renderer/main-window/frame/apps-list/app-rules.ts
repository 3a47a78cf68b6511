import type { AppRecord } from '../../../../shared/records/panel.ts';

/** The apps that hold the search text, newest first; those without a time come last. */
export function findApps(apps: AppRecord[], searchText: string): AppRecord[] {
  const query = searchText.trim().toLowerCase();
  const changed = (app: AppRecord) => app.updated_date || app.updated_at || '';
  return apps
    .filter(({ name, tagline, description }) =>
      [name, tagline, description].join(' ').toLowerCase().includes(query),
    )
    .sort((one, other) => changed(other).localeCompare(changed(one)));
}
