// Runs captures, one at a time, from the owner's sign-in to the end. Carries out what the owner does in the panel
// “Rebuild an app” and in the bar above the captured application, one action after the other. Ignores late events of a
// capture that was replaced.
import { inTime } from '../foundation/in-time.ts';
import { makeTurns } from '../foundation/turns.ts';
import { apiBase } from '../platform/address.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { BarAction } from '../shared/records/capture.ts';
import { openOwner, signedInAccount, type CaptureOwner } from './capture-owner.ts';
import { setUpCapture, type Capture } from './capture-setup.ts';
import { captureStatus, IDLE } from './capture-status.ts';
import type { CrawlSettings } from './core/settings.ts';
import { pauseNotice, type PauseNotice } from './pause-notice.ts';
import { openingOf, originToCapture } from './source-choice.ts';

const LONGEST_ARRIVAL_MS = 5000;

export interface CaptureServiceOptions {
  buildFolder: string;
  pagesFolder: string;
  /** Brings the owner back to the main window. */
  onReturn(): void;
  /** Called when a capture has paused without the owner's doing. The owner may be looking at something else. */
  onPaused(why: PauseNotice): void;
  /** Called when a capture has ended by itself while the owner was looking at something else. */
  onReady(application: string): void;
  /** The main window's theme. The bar above the captured application shows the same theme, but can't read it itself. */
  theme(): Promise<string>;
  show?: boolean;
  settings?: Partial<CrawlSettings>;
}

export type CaptureService = ReturnType<typeof makeCaptureService>;

export function makeCaptureService(options: CaptureServiceOptions) {
  const { onReturn } = options;
  const turns = makeTurns();
  let owner: CaptureOwner | undefined;
  let capture: Capture | undefined;
  /** Changes with every new capture and every sign-out, so that late events can be recognised. */
  let epoch = 0;

  const queued = <Result>(work: () => Promise<Result>) => turns.take(['switching'], work);
  const crawl = () => {
    const status = capture?.engine.status();
    return status?.active ? status : undefined;
  };

  function snapshot() {
    if (!owner) return IDLE;
    const { summary, visual } = owner;
    const { source, pendingUrl = '' } = capture ?? {};
    const isOpen = Boolean(source?.window);
    const { gaps = [], isOutOfSight = false, hindrance = '' } = source ?? {};
    const window = { pendingUrl, isOpen, isOutOfSight, hindrance, gaps };
    return captureStatus({ crawl: crawl(), ...window, summary, visual });
  }

  function signedInOwner(): CaptureOwner {
    if (!owner?.isSignedIn()) throw new Error('sign_in_required');
    return owner;
  }

  async function identify(): Promise<CaptureOwner> {
    const account = await signedInAccount();
    if (owner && !owner.is(account)) await endAll();
    if (owner) {
      owner.allowCalls();
      return owner;
    }
    const opened = await openOwner(account);
    const { unfinished } = opened;
    if (unfinished) {
      const own = await beginCapture(opened, unfinished.origin);
      own.pendingUrl = unfinished.current || unfinished.origin;
    }
    // `owner` is set last: a new capture could otherwise replace the unfinished one on the disk
    return (owner = opened);
  }

  async function beginCapture(of: CaptureOwner, origin: string): Promise<Capture> {
    const generation = ++epoch;
    const isCurrent = () => generation === epoch;
    const own: Capture = await setUpCapture(origin, {
      ...options,
      owner: of,
      isCurrent,
      status: snapshot,
      act,
      onInterrupted(reason) {
        const isSeen = reason === 'source_window_closed' || own.source.isInFront();
        (isSeen ? interrupt(reason) : interruptUnseen(reason)).catch((failure: unknown) =>
          console.error('The capture was not paused:', messageOf(failure)),
        );
        if (isSeen) onReturn();
      },
      // a failure to pause isn't reported here: the call that the platform refused fails too, and is reported
      onRefused: () => void interruptUnseen('sign_in_required').catch(() => {}),
      onPaused: tellPaused,
      onFinished({ status, origin = '' }) {
        if (own.source.isInFront()) onReturn();
        else if (status === 'completed') options.onReady(new URL(origin).host);
      },
      onEnded: () =>
        void queued(async () => {
          if (isCurrent() && !crawl()) await endCapture();
        }),
    });
    return (capture = own);
  }

  function tellPaused(reason: string, failure?: string) {
    const notice = pauseNotice(reason, failure);
    if (notice) options.onPaused(notice);
  }

  async function act(action: Exclude<BarAction, 'reload'>) {
    if (action === 'back') return onReturn();
    if (action !== 'login') return service[action]();
    return service.open(crawl()?.current || capture?.source.origin || '');
  }

  async function openSource(address: string) {
    const by = await identify();
    const opening = openingOf(address, apiBase(), crawl());
    if (opening.act === 'show') capture?.source.show();
    else if (opening.act === 'sign in') {
      await capture?.source.allowLogin(opening.href);
      if (capture) capture.pendingUrl = opening.href;
    } else {
      await endCapture();
      const own = await beginCapture(by, opening.origin);
      own.pendingUrl = opening.href;
      await own.source.open(opening.href);
    }
    return snapshot();
  }

  /** Makes the owner's signed-in page read-only. The crawl begins there. */
  async function sealSource(own: Capture) {
    const { source, pages, engine, core } = own;
    const current = source.currentUrl();
    const assertInReach = async () => {
      if (await own.renewal.isNeeded()) throw new Error(source.hindrance);
    };
    // `originToCapture` also refuses an address with a session in it, but doesn't say why it can't be captured
    await assertInReach();
    if (originToCapture(current, apiBase(), crawl()) !== source.origin) {
      source.bindSource(current);
      pages.forgetFrames();
    }
    if (!engine.knowsAsPasswordPage(current)) {
      const target = { tabId: pages.tabId(), allFrames: true };
      const func = core.page.swIsAuthenticationPage;
      const frames = await pages.host.scripting.executeScript({ target, func });
      if (frames.some(({ result }) => result)) throw new Error('finish_source_login');
    }
    await assertInReach();
    await source.setScanning(current);
    own.startUrl = current;
  }

  async function begin() {
    await identify();
    signedInOwner();
    const running = crawl();
    if (running?.status === 'running') return snapshot();
    const own = capture;
    if (!own?.source.window) throw new Error('open_source_first');
    const { source, engine } = own;
    // in the mode "scan", as after a failed start, the page is already read-only and `startUrl` is known
    if (source.mode === 'login') {
      source.assertReady();
      await sealSource(own);
    }
    const { startUrl } = own;
    try {
      if (running) await engine.resume();
      else await engine.start({ startUrl, settings: { hud: false, ...options.settings } });
    } catch (failure) {
      // shows the application again instead of an empty page, and then reports the failure
      if (!crawl() && source.window) await inTime(LONGEST_ARRIVAL_MS, source.view.load(startUrl));
      throw failure;
    }
    own.pendingUrl = '';
    return snapshot();
  }

  async function interrupt(reason: string) {
    const engine = capture?.engine;
    const generation = epoch;
    /** Whether the capture was replaced, or the owner is finishing it. */
    const isOver = () => generation !== epoch || !crawl() || crawl()?.status === 'stopped';
    if (!engine || isOver()) return;
    await engine.pause().catch(() => {});
    if (!isOver()) await engine.notePause(reason);
  }

  /** Pauses the crawl for a reason that the owner can't see, and notifies the owner if the crawl was running. */
  async function interruptUnseen(reason: string) {
    const wasRunning = crawl()?.status === 'running';
    await interrupt(reason);
    if (wasRunning) tellPaused(reason);
  }

  async function endCapture() {
    const own = capture;
    capture = undefined;
    own?.engine.leave();
    own?.bar.end();
    await own?.source.dispose();
  }

  /** Ends everything that belongs to the present owner, whose unfinished capture stays on the disk. */
  async function endAll() {
    const own = owner;
    own?.endCalls();
    epoch++;
    try {
      if (crawl()) await capture?.engine.pause().catch(() => {});
      await endCapture();
    } finally {
      await own?.store.flush();
      owner = undefined;
    }
  }

  const service = {
    /** The status of the capture, also while an action is running. Waits for actions only if nobody is signed in. */
    status: async () => {
      if (!owner?.isSignedIn()) await queued(async () => owner?.isSignedIn() || identify());
      return snapshot();
    },
    open: (address: string) => queued(() => openSource(address)),
    start: () => queued(begin),
    pause: () =>
      queued(async () => {
        signedInOwner();
        await capture?.engine.pause();
        return snapshot();
      }),
    stop() {
      // otherwise a page that doesn't finish loading could block the queue of actions
      if (!crawl()) capture?.source.cancelLoading();
      return queued(async () => {
        // if the platform has refused the session, asks it again who is signed in: the owner may have signed in since,
        // and only then can the capture be finished
        if (signedInOwner().isRefused()) await identify();
        if (crawl()) await capture?.engine.stop();
        else {
          await endCapture();
          onReturn();
        }
        if (capture) capture.pendingUrl = '';
        return snapshot();
      });
    },
    focus: () =>
      queued(async () => {
        signedInOwner();
        if (!capture?.source.window) return openSource(capture?.pendingUrl || crawl()?.origin || '');
        capture.source.show();
        return true as const;
      }),
    /** The path of the platform's page that shows the capture. */
    review(): string {
      const { summary } = signedInOwner();
      const id = crawl()?.capture_id ?? summary?.capture_id;
      return `/switching?${id ? `capture=${encodeURIComponent(id)}&` : ''}source=desktop`;
    },
    busy: () => crawl() !== undefined,
    /** Whether the application's window is open. If so, its page must be emptied before the app quits. */
    isOpen: () => Boolean(capture?.source.window),
    /** Pauses the crawl if it is running. A crawl that is already paused keeps the reason of its earlier pause. */
    async interrupt(reason: string) {
      if (crawl()?.status === 'running') await interruptUnseen(reason);
    },
    async disconnect() {
      // waits if the platform is just making a capture: it would stay there, empty, and the owner couldn't continue it
      await capture?.engine.untilMade();
      owner?.endCalls();
      epoch++;
      await queued(endAll);
    },
  };
  return service;
}
