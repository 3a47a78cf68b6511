// Compares the result of a capture with what the application itself contains.
import { requestGuard } from '../../app/src/switching/core/seal-rules.ts';
import { isUnsafeUrl } from '../../app/src/switching/core/safety.ts';
import { kindOfPage, normalizeUrl } from '../../app/src/switching/core/url-identity.ts';
import type { KeptCapture } from '../../practice-platform/captures/area.ts';

const identity = (url: string) => normalizeUrl(url).normalized;
const pathOf = (url: string) => url.replace(/^\w+:\/\/[^/]+/, '');

export function pagesOf({ screens, stats }: KeptCapture, menu: string[]) {
  const pages = [...screens.values()].filter(({ meta }) => meta['state'] === 'page');
  const redirects = Object.keys((stats['redirects'] ?? {}) as object);
  const seen = new Set([...pages.map(({ meta }) => identity(String(meta['url']))), ...redirects]);
  // of records of the same kind, a capture needs to open only one
  const kindsSeen = new Set([...seen].map(kindOfPage).filter((kind) => kind.includes('{id}')));
  const missed = menu.filter((url) => !seen.has(identity(url)) && !kindsSeen.has(kindOfPage(url)));
  const isRefused = (url: string) => isUnsafeUrl(url) || requestGuard({ url }).allow !== true;
  const kinds: Record<string, number> = {};
  for (const { meta } of pages) {
    const kind = pathOf(String(meta['template_key'])).replace(/\?.*/s, '');
    kinds[kind] = (kinds[kind] ?? 0) + 1;
  }
  return {
    pages: pages.length,
    menu: { links: menu.length, seen: menu.length - missed.length },
    missed: missed.filter((url) => !isRefused(url)).map(pathOf),
    /** Links that look as if they change something, which a capture never opens. */
    refused: missed.filter(isRefused).map(pathOf),
    kinds,
  };
}

interface Table {
  row_count?: number;
  deep?: { rows_captured: number; total_reported: number; pages_visited: number; stopped_because: string };
}

/** Describes the lists that have several pages or many rows. */
export function listsOf({ screens }: KeptCapture): string[] {
  return [...screens.values()].flatMap(({ meta }) =>
    ((meta['tables'] ?? []) as Table[]).flatMap(({ deep }) => {
      if (!deep || (deep.pages_visited < 2 && deep.rows_captured < 12 && !deep.total_reported)) return [];
      const { rows_captured, total_reported, pages_visited, stopped_because } = deep;
      const of = total_reported ? ` of ${total_reported}` : '';
      return `${pathOf(String(meta['url'])).slice(0, 80)}: ${rows_captured}${of} rows, ${pages_visited} pages, ${stopped_because}`;
    }),
  );
}

export const longestOf = (seconds: Record<string, number>): string[] =>
  Object.entries(seconds)
    .sort(([, one], [, other]) => other - one)
    .slice(0, 25)
    .map(([what, time]) => `${time} s ${pathOf(what)}`);

export function changedRows(
  before: Map<string, string[]>,
  after: Map<string, string[]>,
  marks: RegExp,
): string[] {
  const without = (rows: string[], others: string[]) => {
    const known = new Set(others);
    return rows.filter((row) => !known.has(row));
  };
  return [...new Set([...before.keys(), ...after.keys()])].flatMap((place) => {
    const [old, now] = [before.get(place) ?? [], after.get(place) ?? []];
    const changes = [
      ...without(old, now).map((row) => `${place} - ${row}`),
      ...without(now, old).map((row) => `${place} + ${row}`),
    ];
    return changes.filter((change) => !marks.test(change)).map((change) => change.slice(0, 300));
  });
}
