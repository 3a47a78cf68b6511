import type { AppRecord } from '../../../../shared/records/panel.ts';

export function appIsPublished({ published, published_date, published_version }: AppRecord): boolean {
  if (typeof published === 'boolean') return published;
  return Boolean(published_date) || Number(published_version) > 0;
}
