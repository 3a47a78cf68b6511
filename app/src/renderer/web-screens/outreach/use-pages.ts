import { useEffect, useRef, useState } from 'react';
import { useAudienceRead } from './audience.ts';

interface Page {
  rows: { id: string }[];
  hasMore: boolean;
  /** Identifies the last row. Some lists need it in the request for further rows. */
  nextBefore?: string;
}

/** A row that comes twice is listed once: new rows may have moved others to the next page. */
const joined = <Found extends Page>(shown: Found, next: Found): Found => ({
  ...next,
  rows: [...new Map([...shown.rows, ...next.rows].map((row) => [row.id, row])).values()],
  hasMore: next.hasMore && next.rows.length > 0,
});

/**
 * A list with a "more" button. Reading it again keeps as many rows as the owner has loaded. `load` gets the number of
 * rows that are there already, and the last page's `nextBefore`.
 */
export function usePages<Found extends Page>(
  key: string,
  load: (offset: number, before?: string) => Promise<Found>,
) {
  const wanted = useRef({ key, rows: 0 });
  const read = useAudienceRead(key, async () => {
    if (wanted.current.key !== key) wanted.current = { key, rows: 0 };
    let page = await load(0);
    while (page.hasMore && page.rows.length < wanted.current.rows)
      page = joined(page, await load(page.rows.length, page.nextBefore));
    return page;
  });
  const shown = read.data;
  const latest = useRef(shown);
  useEffect(() => void (latest.current = shown));
  const [isLoadingMore, setLoadingMore] = useState(false);
  const [failed, setFailed] = useState<{ after: Found; error: unknown }>();

  async function loadMore() {
    if (!shown || isLoadingMore) return;
    setLoadingMore(true);
    setFailed(undefined);
    try {
      const longer = joined(shown, await load(shown.rows.length, shown.nextBefore));
      wanted.current = { key, rows: longer.rows.length };
      if (latest.current === shown) read.put(longer);
      else await read.reload({ quiet: true }); // the list was read again meanwhile
    } catch (error) {
      setFailed({ after: shown, error });
    }
    setLoadingMore(false);
  }
  const moreError = failed?.after === shown ? failed?.error : undefined;
  return {
    ...{ read, rows: (shown?.rows ?? []) as Found['rows'], loadMore, isLoadingMore },
    hasMore: shown?.hasMore ?? false,
    error: read.error ?? moreError,
    moreError,
  };
}
