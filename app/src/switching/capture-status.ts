// Makes the status of a capture for the panel “Rebuild an app” and for the bar above the captured application: of the
// present crawl, its sign-in, or the last capture.
import type { CaptureStatus, CaptureVisual } from '../shared/records/capture.ts';
import type { CrawlStatus } from './core/report.ts';
import { displayUrl } from './visual.ts';

export const IDLE: CaptureStatus = { active: false, status: 'idle' };

export interface CaptureFacts {
  /** The state of the crawl that is running or paused. */
  crawl: CrawlStatus | undefined;
  /** The address at which the owner signs in to the captured application before pressing Start; otherwise empty. */
  pendingUrl: string;
  /** Whether the captured application's window is open. */
  isOpen: boolean;
  isOutOfSight?: boolean;
  /** Why this application can't be captured. Empty if it can. */
  hindrance?: string;
  gaps: Iterable<string>;
  /** The summary of the last capture that ended. */
  summary: CaptureStatus | null;
  visual: CaptureVisual;
}

export function captureStatus(facts: CaptureFacts): CaptureStatus {
  const { crawl, pendingUrl, isOpen, hindrance = '', summary } = facts;
  const visualOf = (id: string | undefined) => (facts.visual.capture_id === id ? facts.visual : null);
  if (crawl) {
    const { settings: _settings, visited_urls: _visited, remaining_urls: _remaining, ...status } = crawl;
    const isFinishing = crawl.status === 'stopped';
    const isSignedOut = !isOpen || (crawl.pause_reason === 'login' && !pendingUrl);
    return {
      ...status,
      status: isFinishing ? 'finishing' : crawl.status,
      current: displayUrl(crawl.current),
      needs_login: isSignedOut && !isFinishing,
      out_of_sight: crawl.status === 'running' && facts.isOutOfSight,
      gaps: [...facts.gaps],
      visual: visualOf(crawl.capture_id),
    };
  }
  if (pendingUrl)
    return {
      ...{ active: false, status: 'login', origin: new URL(pendingUrl).origin },
      ...{ needs_login: !isOpen && !hindrance, hindrance },
    };
  if (!summary) return IDLE;
  return { ...summary, current: displayUrl(summary.current), visual: visualOf(summary.capture_id) };
}
