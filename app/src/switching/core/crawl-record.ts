// The record of a capture, which is stored on disk after each step.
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

/** The final status of a capture. */
export type Ending = 'completed' | 'interrupted' | 'stopped';

export interface ScreenBudget {
  pagerClicks: number;
  scrollSteps: number;
  fills: number;
  /** Clicks on controls inside opened menus and dialogs. */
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
  /** What different views (queries) of the same pages have shown. */
  views?: {
    /** The layouts seen at each address. */
    looks: Record<string, string[]>;
    /** For each way of viewing: how often it showed a known layout, and how often it led to nothing new. */
    alike?: Record<string, number>;
    idle: Record<string, number>;
    /** For each address, how many views in a row showed nothing new. */
    inRow?: Record<string, number>;
    /** For each address, its parts, and how many views in a row had no new parts, whatever their titles. */
    makes?: Record<string, string[]>;
    madeAlike?: Record<string, number>;
    /** Words found in queries. */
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
  /** A status that the platform hasn't confirmed yet. */
  untold?: 'paused' | Ending;
  updated_at?: number;
  last_error?: string;
  redirects?: Record<string, string>;
  readiness?: ReadinessReport | null;
  budgets?: Record<string, ScreenBudget>;
  /** Characters of scripts and source maps stored so far. */
  scriptBytes?: number;
  /** Kinds of forms that were filled; each is filled once. */
  filledForms?: Record<string, { at: number; screen: string }>;
  /** Pages that failed once, with the reason. After a second failure they are skipped. */
  failures?: Record<string, string>;
  /** How many pages of a kind have failed while none has loaded. */
  failedKinds?: Record<string, number>;
  /** Pages whose path may contain a record's name, and how many look the same below another name. */
  named?: { pages: Record<string, { names: string[]; look: string }>; same: Record<string, number> };
  /** For each folder, how many addresses were files instead of pages. */
  files?: Record<string, number>;
  /** The first and the last page that loaded. */
  proven?: string[];
  /** Kinds of pages that never finished changing, and were captured anyway. */
  restless?: string[];
  /** Kinds of pages that ask for a password although the owner is signed in. */
  passwordPages?: Record<string, true>;
  /** For each kind of page, the names and parts of the pages that link to it. */
  ledFrom?: Record<string, string[][]>;
  /** For each kind of page, the layouts seen, and how many pages showed nothing new. */
  alike?: Record<string, { looks: string[]; times: number }>;
  /** How long the capture has run, without pauses. */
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
    /** What each clicked control did. It isn't stored, since clicking again after a restart does no harm. */
    pressed: new Map<string, string>(),
    /**
     * Rows that were read, with the list where each was found first. The same list sorted differently or on its second
     * page has no new rows.
     */
    rowsRead: new Map<string, string>(),
    /** While the crawl runs, the record in memory is newer than the stored one. */
    isWalking: false,
    /** The record. Throws if there is no capture. */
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
    /**
     * Saves without failing, for actions of the owner that must work on a full disk too. The crawl itself pauses then.
     */
    keep: () => crawl.save().catch(() => {}),
    async clear() {
      crawl.record = undefined;
      crawl.pressed.clear();
      crawl.rowsRead.clear();
      await storage.local.remove([KEY]).catch(() => {}); // if this fails, the next write removes it
    },
    count(name: Counter, by = 1) {
      const { record } = crawl;
      if (record) record.stats[name] = (record.stats[name] ?? 0) + by;
    },
    /** The limits of a screen. Its page and its content frame share them. */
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

/** True for failures that end the screen. All others of a step are only counted. */
export const endsScreen = (failure: unknown) => /^source_|^capture_interrupted$/.test(messageOf(failure));

export const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
