// Saved versions in words: what changed, on which day and at what time, in the window's language.
import { daysAgo, serverDate } from '../../shared/platform-time.ts';
import { fmtDate } from '../host/index.ts';
import {
  groupVersions,
  type burstParts,
  type VersionDescription,
  type VersionEntry,
} from './saved-versions.ts';
import type { AppSnapshot } from './routes.ts';
import { t } from './words.ts';

/** The entries of the list, newest first. The app's first version is marked as its start. */
export function entriesOf(snapshots: AppSnapshot[]): VersionEntry[] {
  const entries = groupVersions(snapshots, (timestamp) => {
    const date = serverDate(timestamp);
    return Number.isNaN(date.getTime()) ? null : date;
  });
  const oldest = entries.at(-1);
  if (oldest?.items.length === 1 && oldest.first.what.kind === 'plain')
    oldest.first.what = { kind: 'start', target: '' };
  return entries;
}

/** Titles of these changes include the name of what was changed, if it is known. */
const NAMED = ['page', 'component', 'image', 'table', 'tableNew', 'records', 'function', 'file'];

export function titleOf({ kind, target }: VersionDescription): string {
  if (kind === 'request') return target;
  return t(`w:studio.set.ver.kind.${NAMED.includes(kind) && !target ? 'external' : kind}`, { name: target });
}

export const dayKey = (date: Date | null) => date?.toDateString() ?? '';

export function dayTitle(date: Date | null, now = new Date()): string {
  if (!date) return t('w:studio.set.ver.noDate');
  const days = daysAgo(date, now);
  if (days === 0) return t('w:studio.set.today');
  if (days === 1) return t('yesterday');
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric';
  return fmtDate(date, { weekday: 'long', day: 'numeric', month: 'long', year });
}

export const timeOf = (date: Date | null) => fmtDate(date, { hour: '2-digit', minute: '2-digit' });

export function touched({ pages, components, tables, images, other }: ReturnType<typeof burstParts>): string {
  const named = (key: 'pages' | 'components' | 'tables', names: string[], most: number) =>
    names.length > 0 && t(`w:studio.set.ver.part.${key}`, { names: names.slice(0, most).join(', ') });
  return [
    named('pages', pages, 4),
    named('components', components, 3),
    named('tables', tables, 3),
    images > 0 && t('w:studio.set.ver.part.images', { count: images }),
    other > 0 && t('w:studio.set.ver.part.other', { count: other }),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** The text that the search looks in. */
export const textOfEntry = ({ items }: VersionEntry) =>
  items.map(({ what, snap }) => `${titleOf(what)} ${snap.summary}`.toLowerCase()).join('\n');
