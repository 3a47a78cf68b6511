// The one record of a capture that is kept on disk, and who reads and writes it.
import { messageOf } from '../../shared/error-mark.ts';
import type { CaptureHost, Fields } from './host.ts';
import type { CrawlSettings } from './settings.ts';

export interface CrawlItem {
  url: string;
  depth: number;
  /** The key of the screen on which it was found. */
  parent: string;
  via: Via | null;
}

export interface Via {
  label: string;
  kind: string;
  selector?: string;
  effect?: string;
}

export interface ActivityLine {
  at: number;
  kind: string;
  text: string;
  detail: string;
  n?: number;
}

export interface ReadinessReport {
  checked_at: number;
  elapsed_ms: number;
  quiet_ms: number;
  dom: { loading: boolean; blank: boolean; document_complete: boolean; busy_reasons: Record<string, number> };
  pending_count: number;
  transport: 'cdp' | 'page-hook';
  pending: object[];
}

/** How a capture ends. */
export type Ending = 'completed' | 'interrupted' | 'stopped';

export interface ScreenBudget {
  pagerClicks: number;
  scrollSteps: number;
  fills: number;
  /** Presses in what has opened on it. */
  inside: number;
}

export interface RunEntry {
  at: number;
  resumed: boolean;
  queue: number;
  screens: number;
}

const COUNTERS = [
  ...['screens', 'probes', 'overlays', 'network', 'assets', 'bytes', 'errors', 'skipped', 'clicksSkipped'],
  'writesBlocked',
] as const;
type LaterCounter =
  | 'sealVerified'
  | 'sealFailures'
  | 'networkUnconfirmed'
  | 'documentLoadsRecovered'
  | 'networkLoadsRecovered'
  | 'sourceHttpErrors'
  | 'blockedLoadsReconciled'
  | 'pagingBlocked'
  | 'restoreBlocked'
  | 'fills'
  | 'fillsSkipped';
export type Counter = (typeof COUNTERS)[number] | LaterCounter;

export interface CrawlRecord {
  captureId: string;
  origin: string;
  allowedOrigins: string[];
  settings: CrawlSettings;
  status: 'running' | 'paused' | 'stopped';
  started_at: number;
  windowId: string | null;
  tabId: string | null;
  queue: CrawlItem[];
  visited: Record<string, true>;
  templates: Record<string, number>;
  /** What the views of the pages have shown. */
  views?: {
    /** How each address has looked. */
    looks: Record<string, string[]>;
    /** How often each way of viewing has shown a known look, and how often it led nowhere new either. */
    alike?: Record<string, number>;
    idle: Record<string, number>;
    /** How many views of an address have shown nothing new since the last that did. */
    inRow?: Record<string, number>;
    /** What each address was made of, and how many views of it in a row were made of nothing new, whatever they were called. */
    makes?: Record<string, string[]>;
    madeAlike?: Record<string, number>;
    /** What the queries have said. */
    said?: Record<string, true>;
  };
  screenIds: Record<string, string>;
  inFlight: CrawlItem | null;
  runs: RunEntry[];
  lastAdviceAt: number;
  advice: Fields | null;
  audit: Fields | null;
  assetsSeen: Record<string, true>;
  current: string;
  activity: ActivityLine[];
  phase: string;
  phaseDetail: string;
  warnings: Record<string, number>;
  stats: Partial<Record<Counter, number>>;
  pause_reason?: string;
  /** The status that the platform hasn't heard of yet. */
  untold?: 'paused' | Ending;
  updated_at?: number;
  last_error?: string;
  redirects?: Record<string, string>;
  readiness?: ReadinessReport | null;
  budgets?: Record<string, ScreenBudget>;
  /** Characters of scripts and source maps so far. */
  scriptBytes?: number;
  /** Each kind of form is filled once. */
  filledForms?: Record<string, { at: number; screen: string }>;
  /** Items that failed before, and how: the next failure skips them. */
  failures?: Record<string, string>;
  /** How many pages of a kind have failed of which none has come yet. */
  failedKinds?: Record<string, number>;
  /** Pages below what may be the name of a record, and how many are the same below another. */
  named?: { pages: Record<string, { names: string[]; look: string }>; same: Record<string, number> };
  /** How many addresses of each folder were no pages but files. */
  files?: Record<string, number>;
  /** The first and the last page that came. */
  proven?: string[];
  /** Kinds of page that never came to rest, and were captured as they stood. */
  restless?: string[];
  /** Kinds of page that ask for a password of themselves. */
  passwordPages?: Record<string, true>;
  /** On pages of which names, and made of what, a link to each kind of page stands. */
  ledFrom?: Record<string, string[][]>;
  /** What pages of one kind hold, and how many of them held nothing new. */
  alike?: Record<string, { looks: string[]; times: number }>;
  /** How long the capture has walked, without its pauses. */
  walkedMs?: number;
}

const KEY = 'switching_state';

export function newRecord(
  start: Pick<CrawlRecord, 'captureId' | 'origin' | 'allowedOrigins' | 'settings'> & { startUrl: string },
): CrawlRecord {
  const { startUrl, ...given } = start;
  return {
    ...given,
    status: 'running',
    started_at: Date.now(),
    windowId: null,
    tabId: null,
    queue: [{ url: startUrl, depth: 0, parent: '', via: null }],
    visited: {},
    templates: {},
    screenIds: {},
    inFlight: null,
    runs: [],
    lastAdviceAt: 0,
    advice: null,
    audit: null,
    assetsSeen: {},
    current: '',
    activity: [],
    phase: 'starting',
    phaseDetail: '',
    warnings: {},
    stats: Object.fromEntries(COUNTERS.map((name) => [name, 0])),
  };
}

export type Crawl = ReturnType<typeof openCrawl>;

export function openCrawl({ storage }: CaptureHost) {
  const crawl = {
    record: undefined as CrawlRecord | undefined,
    lastError: '',
    /** What controls have done. Pressed again after a restart, they do no harm. */
    pressed: new Map<string, string>(),
    /** Rows of lists, and where each was read first. In another order, or from its second page on, a list has no others. */
    rowsRead: new Map<string, string>(),
    /** While the loop runs the record is its own: reading it anew would take the crawl back. */
    isWalking: false,
    /** For steps that only run while there is a capture. */
    get now(): CrawlRecord {
      if (!crawl.record) throw new Error('capture_interrupted');
      return crawl.record;
    },
    isRunning: () => crawl.record?.status === 'running',
    async load() {
      if (crawl.isWalking && crawl.record) return crawl.record;
      const { [KEY]: stored } = await storage.local.get([KEY]);
      crawl.record = stored as CrawlRecord | undefined;
      crawl.lastError = crawl.record?.last_error ?? '';
      return crawl.record ?? null;
    },
    async save() {
      const { record } = crawl;
      if (!record) return;
      record.updated_at = Date.now();
      record.last_error = crawl.lastError;
      await storage.local.set({ [KEY]: record });
    },
    /** For what the owner has asked for, which is done also without room on the disk. The walk itself pauses without it. */
    keep: () => crawl.save().catch(() => {}),
    async clear() {
      crawl.record = undefined;
      crawl.pressed.clear();
      crawl.rowsRead.clear();
      await storage.local.remove([KEY]).catch(() => {}); // the next write takes it from the disk too
    },
    count(name: Counter, by = 1) {
      const { record } = crawl;
      if (record) record.stats[name] = (record.stats[name] ?? 0) + by;
    },
    /** Each screen is looked through twice, and both looks share its budget. */
    budget(screenId: string): ScreenBudget {
      const budgets = (crawl.now.budgets ??= {});
      return (budgets[screenId] ??= { pagerClicks: 0, scrollSteps: 0, fills: 0, inside: 0 });
    },
    fail(failure: unknown, before = '', most = 200) {
      crawl.lastError = before + messageOf(failure).slice(0, most);
    },
  };
  return crawl;
}

/** Ends the screen; any other failure of a step is only noted. */
export const endsScreen = (failure: unknown) => /^source_|^capture_interrupted$/.test(messageOf(failure));

export const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
