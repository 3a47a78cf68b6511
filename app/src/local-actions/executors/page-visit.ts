/** Loads a page in a hidden window, reads it and takes a picture. Every wait has a limit. */
import { posix } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { inTime } from '../../foundation/in-time.ts';
import { isPrivateHost, liesHere } from '../../foundation/public-host.ts';
import { makeBarrier } from '../../platform/page-barrier.ts';
import { cut } from '../../shared/cut.ts';
import {
  shell,
  type HiddenPage,
  type LoadOutcome,
  type PageRequest,
  type PageTrouble,
} from '../../shell/index.ts';
import { readablePlace, servePageFile, type ReadRule } from './page-files.ts';
import { readPage, type PageReading } from './page-reading.ts';

export interface Visit {
  /** The address of a file, or of a server on this computer. */
  address: string;
  width: number;
  settleMs: number;
  mayRead: ReadRule;
  /** Whether the agent may view this address of a local server without asking. */
  mayView(address: string): boolean;
  signal: AbortSignal;
}

/** If the page couldn't be read, the fields of `PageReading` are missing. */
export interface PageReport extends Partial<PageReading> {
  opened: boolean;
  address: string;
  width?: number;
  /** Why the page didn't open. */
  reason?: string;
  errors: string[];
  not_loaded?: string[];
  not_loaded_note?: string;
}

const LIMITS = { loadMs: 20_000, readMs: 4000, resizeMs: 500, pictureMs: 5000 };
const FIRST_HEIGHT = 900;
const FULL_HEIGHT = 3200;
const MOST_ERRORS = 30;
const MOST_REFUSED = 10;
const LOCAL_HOST = /^(localhost|127(\.\d+){3}|\[::1\]|[a-z\d-]+\.localhost)$/;
/** Added to a PDF's address to hide the bars of the PDF viewer. */
const BARE_DOCUMENT = '#toolbar=0&navpanes=0&view=FitH';
const BARRIER = { largestAnswer: 30 * 1024 * 1024, holdMs: 3000 };
/**
 * For each way in which a page loads files, the types of files whose content its scripts can't read. Scripts could read
 * any other file: a text that is loaded as a script or style sheet, a picture's pixels, a sound's samples.
 */
const ONLY_USED = new Map([
  ['script', /\.[cm]?js$/i],
  ['style', /\.css$/i],
  ['font', /^/],
]);

export function isLocalAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return /^https?:$/.test(protocol) && LOCAL_HOST.test(hostname);
}

export function visitPage(visit: Visit): Promise<{ report: PageReport; jpeg?: Buffer }> {
  const { address, width, settleMs, mayRead, mayView, signal } = visit;
  const troubles: PageTrouble[] = [];
  /** The address at which the app serves the page's files. It stands for "file://" in the page. */
  let filesOrigin: string | undefined;
  /** Addresses of files that were opened as the page itself. */
  const pages = new Set<string>();
  const over = new AbortController();
  const barrier = address.startsWith('file:') ? makeBarrier({ signal: over.signal, ...BARRIER }) : undefined;

  function mayRequest({ address, kind }: PageRequest): boolean | Promise<boolean> {
    const { origin, hostname } = new URL(address);
    if (origin === filesOrigin) {
      if (kind === 'page') pages.add(address);
      return Boolean(readablePlace(address, kind === 'frame', mayRead));
    }
    // servers on this computer are checked too, since they might pass on what the page has read in files
    if (barrier && !barrier.mayPass(address)) return false;
    // otherwise a frame in an HTML file could show a local server's page without the owner being asked
    if (isLocalAddress(address)) return !barrier || mayView(address);
    if (kind === 'page') return false;
    // With a barrier, `liesHere` isn't used: while this request waited for it, the page could get its first file of the
    // owner. From then on the barrier refuses all requests to the internet, so it would wrongly refuse this earlier
    // one. The barrier itself refuses hosts on this computer or the local network when it sends the request.
    return barrier ? !isPrivateHost(hostname) : liesHere(address).then((isHere) => !isHere);
  }

  /** Serves a file of the page. Judges the file again, because not every request goes through `mayRequest`. */
  async function serve(request: Request): Promise<Response> {
    const answer = await servePageFile(request, mayRead);
    if (answer.status === 403) troubles.push({ kind: 'refused', address: request.url });
    if (answer.ok && givesData(request)) await barrier?.close();
    return answer;
  }

  function givesData({ url, headers }: Request): boolean {
    const use = headers.get('sec-fetch-dest') ?? '';
    if (use === 'document') return !pages.has(url);
    return !ONLY_USED.get(use)?.test(readablePlace(url, false, mayRead) ?? '');
  }

  async function load(page: HiddenPage): Promise<LoadOutcome> {
    const { protocol, pathname } = new URL(address);
    if (protocol !== 'file:') return page.load(address);
    filesOrigin = await page.serve(serve);
    const outcome = await page.load(filesOrigin + pathname + (/\.pdf$/i.test(pathname) ? BARE_DOCUMENT : ''));
    const isMissing = !outcome.loaded && outcome.reason === 'ERR_HTTP_RESPONSE_CODE_FAILURE';
    return isMissing ? { loaded: false, reason: 'ERR_FILE_NOT_FOUND' } : outcome;
  }

  /** Why the page can't be viewed. Undefined if it can, even if it is still loading or stopped loading by itself. */
  function failureOf(outcome: LoadOutcome | undefined): string | undefined {
    if (!outcome || outcome.loaded) return undefined;
    if (outcome.reason !== 'ERR_ABORTED') return outcome.reason;
    return troubles.some(({ kind }) => kind === 'refused') ? 'ERR_BLOCKED_BY_CLIENT' : undefined;
  }

  const onTrouble = (trouble: PageTrouble) => troubles.push(trouble);
  return shell
    .withHiddenPage(
      { width, height: FIRST_HEIGHT, signal, mayRequest, relay: barrier?.relay, onTrouble },
      async (page) => {
        const reason = failureOf(await inTime(LIMITS.loadMs, load(page)));
        if (reason) return { report: { opened: false, address, reason, ...listed(troubles, filesOrigin) } };

        await barrier?.released();
        await pause(settleMs, undefined, { signal });
        const reading = await ifPossible(LIMITS.readMs, readPage(page));
        if (reading && reading.page_height > FIRST_HEIGHT) {
          const height = Math.min(reading.page_height, FULL_HEIGHT);
          await Promise.all([
            ifPossible(LIMITS.resizeMs, page.resize({ width, height })),
            pause(LIMITS.resizeMs),
          ]);
        }
        const jpeg = await pictureOf(page);
        return {
          report: { opened: true, address, width, ...reading, ...listed(troubles, filesOrigin) },
          jpeg,
        };
      },
    )
    .finally(() => over.abort());
}

async function pictureOf(page: HiddenPage): Promise<Buffer | undefined> {
  const png = await ifPossible(LIMITS.pictureMs, page.picture());
  const form = { maxWidth: 1280, jpegQuality: 78 };
  return png && (await ifPossible(LIMITS.pictureMs, shell.fitPicture(png, form)))?.bytes;
}

/** The page's errors and refused addresses for the report, with "file://" again, as the agent knows them. */
function listed(troubles: PageTrouble[], filesOrigin: string | undefined) {
  const named = (text: string) => (filesOrigin ? text.replaceAll(filesOrigin, 'file://') : text);
  const errors = new Set<string>();
  const refused = new Set<string>();
  for (const trouble of troubles) {
    if (trouble.kind === 'refused') refused.add(cut(named(trouble.address), 200));
    else errors.add(cut(named(errorText(trouble, filesOrigin)), 300));
  }
  return {
    errors: [...errors].slice(0, MOST_ERRORS),
    ...(refused.size > 0 && {
      not_loaded: [...refused].slice(0, MOST_REFUSED),
      not_loaded_note: 'These are outside what may be opened here.',
    }),
  };
}

function errorText(
  trouble: Exclude<PageTrouble, { kind: 'refused' }>,
  filesOrigin: string | undefined,
): string {
  if (trouble.kind === 'console') {
    const { message, source, line } = trouble;
    return source ? `${message} (${posix.basename(source)}:${line})` : message;
  }
  if (trouble.kind === 'failed') return `${trouble.reason} ${trouble.address}`;
  const isMissingFile = trouble.status === 404 && new URL(trouble.address).origin === filesOrigin;
  return `${isMissingFile ? 'ERR_FILE_NOT_FOUND' : trouble.status} ${trouble.address}`;
}

/** Undefined if the work takes too long or fails: the page may be busy or just changing. */
function ifPossible<Result>(ms: number, work: Promise<Result>): Promise<Result | undefined> {
  return inTime(ms, work).catch(() => undefined);
}
