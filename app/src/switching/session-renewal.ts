// Finds applications that can't be captured because they would ask for a sign-in again and again: some renew their
// session by a request that writes whenever a page loads, others have the session's id in their addresses. To find out
// beforehand, a second page that can only read opens the application.
import { setTimeout as pause } from 'node:timers/promises';
import { inTime } from '../foundation/in-time.ts';
import type { ShellView } from '../shell/index.ts';
import type { LoadedCore } from './crawler-core.ts';
import { withoutCredential } from './source-address.ts';
import type { SourceWindow } from './source-window.ts';

/** The requests that a page sends by itself count as part of its loading for this long after the loading has begun. */
const LOADING_MS = 10_000;
const MOST_LOADING_MS = 15_000;
/** If a page can't renew its sign-in, it shows the sign-in form within this time. */
const SIGNED_OUT_MS = 5000;
const LOOK_MS = 250;

interface Asked {
  type?: string;
  hasUserGesture?: boolean;
  request: { method: string; url: string };
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : '');

export function makeSessionRenewal(
  source: SourceWindow,
  { page }: Pick<LoadedCore, 'page'>,
  onFound: () => void,
) {
  let arrivedAt = 0;
  /** Whether the present page, while loading, has sent a request that writes, without a click of the owner. */
  let hasWritten = false;
  /** Whether pages also load without the session that their links contain. */
  let needsNoAddress = false;
  let trial: Promise<boolean> | undefined;

  const asksForSignIn = (view: ShellView) => view.run(`(${String(page.swIsAuthenticationPage)})()`);
  const linksCarrySession = (view: ShellView) => view.run(`(${String(page.swLinksCarrySession)})()`);

  async function signsOut(address: string): Promise<boolean> {
    const beside = await source.openBeside();
    try {
      let quietSince = Date.now();
      beside.on('refused', () => void (quietSince = Date.now()));
      await inTime(MOST_LOADING_MS, beside.load(address));
      const loadedAt = (quietSince = Date.now());
      // there is a limit, since some pages repeat refused requests for ever
      while (Date.now() - quietSince < SIGNED_OUT_MS && Date.now() - loadedAt < MOST_LOADING_MS) {
        if (await asksForSignIn(beside).catch(() => false)) return true;
        await pause(LOOK_MS);
      }
      return false;
    } finally {
      await beside.endScripts();
      beside.remove();
    }
  }

  const renewal = {
    /** Watches the requests of a page. Call this before the page loads anything. */
    async follow(view: ShellView) {
      const inspector = await view.inspect();
      inspector.on((event, values) => {
        if (event !== 'Network.requestWillBeSent') return;
        const { type = '', hasUserGesture, request } = values as unknown as Asked;
        const isOwn = originOf(request.url) === originOf(view.address);
        const isWrite = /^(?:XHR|Fetch)$/.test(type) && !/^(?:GET|HEAD|OPTIONS)$/.test(request.method);
        if (isOwn && isWrite && !hasUserGesture && Date.now() - arrivedAt < LOADING_MS) hasWritten = true;
      });
      await inspector.send('Network.enable', {});
      view.on('loading', () => {
        arrivedAt = Date.now();
        hasWritten = false;
      });
      view.on('loaded', () => {
        // the sign-in may have led from a portal to another application, which can perhaps be captured
        if (!['null', source.origin].includes(originOf(view.address))) source.hindrance = '';
        void renewal.isNeeded().catch(() => {});
      });
    },
    /**
     * Whether the page would lose its sign-in during the capture, because its address contains the session or because
     * it renews the session by requests that write.
     */
    async isNeeded(): Promise<boolean> {
      if (source.mode !== 'login' || source.hindrance) return source.hindrance !== '';
      if (trial) {
        await trial;
        return source.hindrance !== '';
      }
      const { view } = source;
      const { address } = view;
      // waits a moment, since a page may send its first requests only after loading
      await pause(Math.max(0, arrivedAt + 1500 - Date.now()));
      const isThere = view.address === address && originOf(address) === source.origin;
      if (!isThere || (await asksForSignIn(view))) return false;
      const isInAddress = !needsNoAddress && (await linksCarrySession(view)) === true;
      if (!hasWritten && !isInAddress) return false;
      trial ??= signsOut(withoutCredential(address)).finally(() => (trial = undefined));
      if (!(await trial)) {
        needsNoAddress ||= isInAddress;
        return false;
      }
      // the owner may have gone on to another application meanwhile, which can perhaps be captured
      if (originOf(source.currentUrl()) !== originOf(address)) return false;
      source.hindrance = isInAddress ? 'source_session_in_address' : 'source_renews_session';
      onFound();
      return true;
    },
  };
  return renewal;
}
