import { useCallback } from 'react';
import { useEvery, useRead } from '../../runtime/index.ts';
import type { JourneyApi, JourneyWorkflow } from '../requests.ts';
import type { JourneyDocument } from './use-open-journey.ts';

const NEXT_MS = 3000;
const isUnderWay = ({ status }: { status: string }) => ['active', 'waiting', 'running'].includes(status);

/**
 * The journey's runs and counters, read at the opening and regularly while shown. Call `readAgain` after a launch or a
 * change of a run. If reading fails, the last figures stay and nothing is thrown, because the change itself has worked.
 */
export function useFigures(
  api: JourneyApi,
  { id, status, name }: JourneyWorkflow,
  doc: JourneyDocument,
  isSeen: boolean,
) {
  const read = useRead(`runs ${id}`, () => api.runs(id));
  const { reload } = read;
  const { amend } = doc;
  const readAgain = useCallback(async () => {
    await reload({ quiet: true });
    const now = await api.current({ id, name }).catch(() => undefined);
    if (now) amend((graph) => ({ ...graph, analytics: now.graph.analytics }));
  }, [api, reload, id, name, amend]);

  useEvery(NEXT_MS, () => {
    if (isSeen && status === 'active' && (!read.data || read.data.some(isUnderWay))) return readAgain();
    return undefined;
  });
  return { runs: read.data ?? [], error: read.error, readAgain };
}
