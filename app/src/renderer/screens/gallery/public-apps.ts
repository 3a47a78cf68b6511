// The gallery's record of a public app, and what is worked out from it.
import { serverDate } from '../../shared/platform-time.ts';
import { searchable } from '../../words/searchable.ts';
import { asNumber, asRecord, asText, texts } from '../host/readers.ts';

export type PublicApp = ReturnType<typeof readApp>;

export function readApp(answer: unknown) {
  const app = asRecord(answer);
  return {
    ...texts(app, 'id', 'name', 'tagline', 'description', 'gallery_summary', 'gallery_category'),
    ...texts(app, 'gallery_url', 'updated_date'),
    slug: asText(app.slug) || asText(app.id),
    /** The address at which the app opens. Without an address, the app can't be opened. */
    address: asText(app.published_url) || asText(app.preview_url),
    thumbnail: !!app.thumbnail,
    logo: !!app.logo,
    remix_count: asNumber(app.remix_count),
    remixable: !!app.remixable,
  };
}

export function matches(
  { name, tagline, description, gallery_category }: PublicApp,
  search: string,
): boolean {
  const wanted = searchable(search).trim();
  return [name, tagline, description, gallery_category].some((text) => searchable(text).includes(wanted));
}

/** Uses `gallery_url` only if it is a path: any other text after the platform's address could lead to another site. */
export const shareLink = ({ gallery_url, slug }: PublicApp, webBase: string) =>
  webBase + (/^\/(?!\/)/.test(gallery_url) ? gallery_url : `/gallery/${slug}`);

/** `answered` is the count in the platform's answer, which may lack it. */
export const countAfterRemix = ({ remix_count }: PublicApp, answered: number) =>
  Number.isFinite(answered) && answered > 0 ? answered : remix_count + 1;

/** The time since `time` in whole units, 0 minutes for the future. Undefined for an invalid time. */
export function timeSince(time: string, now = Date.now()) {
  const minutes = Math.max(0, Math.floor((now - serverDate(time).getTime()) / 60_000));
  if (Number.isNaN(minutes)) return undefined;
  if (minutes < 60) return { unit: 'minutes', count: minutes } as const;
  const hours = Math.floor(minutes / 60);
  return hours < 24
    ? ({ unit: 'hours', count: hours } as const)
    : ({ unit: 'days', count: Math.floor(hours / 24) } as const);
}
