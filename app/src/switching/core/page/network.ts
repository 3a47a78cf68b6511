// Finds out which requests the page has sent, from the records of `nethook.ts` and from the browser's own timing.
import type { HookedPage, HookRecord } from './nethook.ts';

const page = globalThis as unknown as HookedPage;

export function swDrainNetHook(): HookRecord[] {
  const buffer = page.__qve2SwitchingNet;
  if (!buffer) return [];
  const records = buffer.splice(0);
  const dropped = page.__qve2SwitchingNetDropped ?? 0;
  page.__qve2SwitchingNetDropped = 0;
  return dropped > 0 ? [...records, { kind: 'buffer_gap', dropped }] : records;
}

export function swNetworkReadiness() {
  const activity = page.__qve2SwitchingActivity;
  return { pending: activity?.pending.size ?? 0, version: activity?.version ?? 0 };
}

interface CompletionCandidate {
  requestId: string;
  url: string;
  /** When the request began, in milliseconds since 1970. */
  startedAt: number;
  status: number;
}

export interface CompletedRequest {
  requestId: string;
  status: number;
  contentType: string;
}

type Timing = PerformanceResourceTiming & { contentType?: string };

/** Which of the given requests have certainly ended, recognised by the exact time of their start. */
export function swCompletedNetworkRequests(
  candidates: CompletionCandidate[],
  withEvidence = false,
): (string | CompletedRequest)[] {
  const entries = performance.getEntriesByType('resource') as Timing[];
  return candidates.flatMap<string | CompletedRequest>(({ requestId, url, startedAt, status: seen }) => {
    if (!Number.isFinite(startedAt) || startedAt <= 0) return [];
    const [entry, ...others] = entries.filter(
      ({ name, initiatorType, startTime }) =>
        name === url &&
        /^(?:fetch|xmlhttprequest)$/.test(initiatorType) &&
        Math.abs(performance.timeOrigin + startTime - startedAt) <= 5,
    );
    if (!entry || others.length || entry.responseEnd <= entry.startTime) return [];
    if (!withEvidence) return [requestId];
    const status = entry.responseStatus || seen;
    if (!(status >= 200 && status <= 299)) return [];
    return [{ requestId, status, contentType: (entry.contentType ?? '').slice(0, 120) }];
  });
}
