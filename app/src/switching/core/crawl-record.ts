// The record of a capture, which is stored on disk after each step of the crawl.
import { messageOf } from '../../shared/error-mark.ts';
import type { CaptureHost, Fields } from './host.ts';
import type { CrawlSettings } from './settings.ts';

export interface CrawlItem {
  url: string;
  depth: number;
  /** The key of the screen that links to this address. */
  parent: string;
  via: Via | null;
}

export interface Via {
  label: string;
  kind: string;
  selector?: string;
  effect?: string;
}

interface ActivityLine {
  at: number;
  kind: string;
  text: string;
  detail: string;
  n?: number;
}

interface ReadinessReport {
  checked_at: number;
  elapsed_ms: number;
  quiet_ms: number;
  dom: { loading: boolean; blank: boolean; document_complete: boolean; busy_reasons: Record<string, number> };
  pending_count: number;
  transport: 'cdp' | 'page-hook';
  pending: object[];
}

/** How a capture has ended. */
export type Ending = 'completed' | 'interrupted' | 'stopped';

interface ScreenBudget {
  pagerClicks: number;
  scrollSteps: number;
  fills: number;
  /** The number of clicks so far on controls inside opened menus and dialogs. */
  inside: number;
}

interface RunEntry {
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
type Counter = (typeof COUNTERS)[number] | LaterCounter;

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
  /** What is known about the views of each page. Views of a page differ only in the query of their address. */
  views?: {
    /** Maps each page to hashes of the titles, columns and fields that its views have shown. */
    looks: Record<string, string[]>;
    /**
     * Maps each parameter (`parametersOf` in `queue.ts`) to how many views with it looked like an earlier view of their
     * page.
     */
    alike?: Record<string, number>;
    /** Like `alike`, but counts only views that also led to no new page. */
    idle: Record<string, number>;
    /** Maps each page to how many of its views in a row showed nothing new. */
    inRow?: Record<string, number>;
    /**
     * `makes` maps each page to hashes of the columns and fields that its views have shown, and `madeAlike` to how many
     * views in a row added none.
     */
    makes?: Record<string, string[]>;
    madeAlike?: Record<string, number>;
    /** Each key names a parameter that was seen in a query, and its value. */
    said?: Record<string, true>;
    /**
     * Maps each parameter to the values that were seen, each with a hash of the columns and fields of the first such
     * page.
     */
    chosen?: Record<string, Record<string, string>>;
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
  /** The status that the platform still has to be told. */
  untold?: 'paused' | Ending;
  updated_at?: number;
  last_error?: string;
  redirects?: Record<string, string>;
  /** Maps each page to the number of characters of its markup. */
  sizes?: Record<string, number>;
  readiness?: ReadinessReport | null;
  budgets?: Record<string, ScreenBudget>;
  /** The number of characters of scripts and source maps that were stored so far. */
  scriptBytes?: number;
  /** The kinds of forms that were filled. Each kind is filled only once. */
  filledForms?: Record<string, { at: number; screen: string }>;
  /**
   * Maps the address of each page that has failed to the reason. After a second failure the page is skipped, and its
   * kind gets an entry too: other pages of this kind are skipped as soon as they fail for the same reason.
   */
  failures?: Record<string, string>;
  /**
   * Maps each kind of page (`kindOfPage`) to how many such pages have failed. The entry is removed when one loads.
   */
  failedKinds?: Record<string, number>;
  /**
   * For `named-records.ts`: pages whose path may contain a record's name, and how often two names had similar pages.
   */
  named?: {
    pages: Record<string, { names: string[]; look: string }>;
    same: Record<string, number>;
    /**
     * Maps addresses without the name at their end, such as "/notes/*", to the sets of columns and fields that their
     * pages have, and each set to the number of such pages.
     */
    ends?: Record<string, Record<string, number>>;
  };
  /** Messages that the owner hasn't read yet, as `recordOf` names them. They are never opened. */
  unread?: string[];
  /** Maps each folder of web addresses (`folderOf`) to how many addresses in it were downloads instead of pages. */
  files?: Record<string, number>;
  /** The first and the last address that loaded. If another page fails, they show whether the application still works. */
  proven?: string[];
  /** The kinds of pages that never stopped changing and were captured all the same. */
  restless?: string[];
  /** The kinds of pages that ask for a password although the owner is signed in. */
  passwordPages?: Record<string, true>;
  /**
   * Maps each kind of page to up to three pages that link to it. Each of these is stored as two hashes: the first of
   * its titles, the second of its kind, columns and fields.
   */
  ledFrom?: Record<string, string[][]>;
  /**
   * Maps each kind of page to hashes of the columns and fields that were seen, and to how many pages showed no new
   * columns or fields.
   */
  alike?: Record<string, { looks: string[]; times: number }>;
  /** How long the capture has run in milliseconds, without pauses. */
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
    /** What each control did when clicked. Not stored: after a restart it may be clicked again. */
    pressed: new Map<string, string>(),
    /** Each row that was read, with the address of the page that showed it first. Some lists only repeat known rows. */
    rowsRead: new Map<string, string>(),
    /**
     * Whether the loop in `loop.ts` is active. It ends only after `isRunning` has become false. Until then the record
     * in memory is newer than the stored one.
     */
    isWalking: false,
    /** The capture's record. Throws if there is no capture. */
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
    /** Like `save`, but never throws, so that the owner can end the capture even if the record can't be stored. */
    keep: () => crawl.save().catch(() => {}),
    async clear() {
      crawl.record = undefined;
      crawl.pressed.clear();
      crawl.rowsRead.clear();
      await storage.local.remove([KEY]).catch(() => {}); // if removing fails, the next capture overwrites it
    },
    count(name: Counter, by = 1) {
      const { record } = crawl;
      if (record) record.stats[name] = (record.stats[name] ?? 0) + by;
    },
    /** What has been used up of a screen's limits. The page and the frame with its real content share these limits. */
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

/** Whether a failure ends the capture of the present screen. All other failures are only counted. */
export const endsScreen = (failure: unknown) => /^source_|^capture_interrupted$/.test(messageOf(failure));

export const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
