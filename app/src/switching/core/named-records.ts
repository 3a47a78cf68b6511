// Recognises addresses that contain the name of a record, such as the project in /projects/bakery/orders. The pages of
// different projects are alike, except for the name.
import type { Crawl } from './crawl-record.ts';
import { hashString, normalizeUrl } from './url-identity.ts';

/**
 * Two pages whose paths differ only in one word count 1 if they are alike, and -1 if not. From this sum on, the words
 * at that place count as names of records.
 */
const ENOUGH_SAME = 3;
/**
 * If this many pages of a folder have the same columns and fields, and only few pages differ, the last words of the
 * folder's addresses count as names of records too, such as the code in /notes/VPYdIA.
 */
const ENOUGH_ALIKE = 8;
const MOST_OTHERS = 0.2;

/** Whether the whole query is a name without a value, as in /?VPYdIA. */
export const isNameInQuery = (address: string) => /^[^?#]*\?[^=&;#]+$/.test(address);

export function makeNamedRecords(crawl: Crawl) {
  const known = () => (crawl.now.named ??= { pages: {}, same: {} });

  /** The words of a path that may be names of records: all words that have a further part after them. */
  function namesIn(address: string) {
    const { origin, pathTemplate } = normalizeUrl(address);
    const parts = pathTemplate.split('/').slice(1);
    return parts.slice(0, -1).flatMap((name, at) => {
      if (name === '{id}' || !parts.slice(at + 1).some(Boolean)) return [];
      const place = [origin, ...parts.slice(0, at), '*'].join('/');
      return { name, place, page: [place, ...parts.slice(at + 1)].join('/') };
    });
  }

  /**
   * The address without the name it ends with: the last word of its path, or a whole query as in /?VPYdIA. Undefined if
   * it ends with an id.
   */
  function placeOfLast(address: string): string | undefined {
    const { origin, pathTemplate } = normalizeUrl(address);
    if (isNameInQuery(address)) return `${origin}${pathTemplate}?*`;
    const place = pathTemplate.replace(/[^/]*[^/}](?=\/?$)/, '*');
    return place === pathTemplate ? undefined : origin + place;
  }

  function endsWithRecord(address: string): boolean {
    const counts = Object.values(known().ends?.[placeOfLast(address) ?? ''] ?? {});
    const most = Math.max(0, ...counts);
    const all = counts.reduce((sum, count) => sum + count, 0);
    return most >= ENOUGH_ALIKE && all - most <= all * MOST_OTHERS;
  }

  const plain = (text: string) => text.toLowerCase().replace(/[^\p{L}]+/gu, ' ');

  return {
    /**
     * Notes what a page looks like. `look` has its titles, columns and fields; `parts` has only the columns and fields.
     */
    note(address: string, look: string, parts: string) {
      const { pages, same } = known();
      const end = placeOfLast(address);
      if (end && parts.trim()) {
        const alike = ((known().ends ??= {})[end] ??= {});
        alike[hashString(parts)] = (alike[hashString(parts)] ?? 0) + 1;
      }
      for (const { name, place, page } of namesIn(address)) {
        const own = hashString(plain(look).replaceAll(plain(name).trim() || ' ', ''));
        const first = (pages[page] ??= { names: [name], look: own });
        if (first.names.includes(name)) continue;
        first.names.push(name);
        same[place] = (same[place] ?? 0) + (first.look === own ? 1 : -1);
      }
    },
    /**
     * Whether the page probably looks like others that were seen: like those of other records in its folder, or, for
     * "/projects/bakery/orders", like the orders of other projects. For this, at least `times` other projects must have
     * such a page, and the projects' pages must look alike.
     */
    isSeen: (address: string, times: number) =>
      endsWithRecord(address) ||
      namesIn(address).some(({ name, place, page }) => {
        const { pages, same } = known();
        const others = pages[page]?.names.filter((one) => one !== name) ?? [];
        return (same[place] ?? 0) >= ENOUGH_SAME && others.length >= times;
      }),
  };
}
