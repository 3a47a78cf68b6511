import { useState } from 'react';
import { useAudienceRead } from '../audience.ts';

interface Page<Row> {
  rows: Row[];
  hasMore: boolean;
}

/**
 * A list with a "more" button. Reading the first page again drops the others. A row that comes twice is listed once.
 */
export function usePages<Row extends { id: string }>(
  key: string,
  load: (offset: number) => Promise<Page<Row>>,
) {
  const read = useAudienceRead(key, () => load(0));
  const first = read.data;
  const [more, setMore] = useState<{ after?: Page<Row>; pages: Page<Row>[]; error?: unknown }>({ pages: [] });
  const [isLoadingMore, setLoadingMore] = useState(false);
  const added = first && more.after === first ? more.pages : [];
  const byId = new Map<string, Row>();
  for (const page of [...(first ? [first] : []), ...added])
    for (const row of page.rows) byId.set(row.id, row);
  const rows = [...byId.values()];

  async function loadMore() {
    if (!first || isLoadingMore) return;
    setLoadingMore(true);
    try {
      const page = await load(rows.length);
      setMore({ after: first, pages: [...added, page] });
    } catch (error) {
      setMore({ after: first, pages: added, error });
    }
    setLoadingMore(false);
  }
  return {
    ...{ read, rows, loadMore, isLoadingMore },
    hasMore: (added.at(-1) ?? first)?.hasMore ?? false,
    error: read.error ?? (more.after === first ? more.error : undefined),
  };
}
