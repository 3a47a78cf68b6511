// Finds applications that can't be captured because they would ask for a sign-in again and again. Some renew the
// sign-in with a request that writes whenever a page loads, others have it in their addresses; a capture allows
// neither. Before the start, a second page that can only read tries it.
import { setTimeout as pause } from 'node:timers/promises';
import { inTime } from '../foundation/in-time.ts';
import type { ShellView } from '../shell/index.ts';
import type { LoadedCore } from './crawler-core.ts';
import { withoutCredential } from './source-address.ts';
import type { SourceWindow } from './source-window.ts';

/** Requests that a page sends by itself within this time belong to its loading. */
const LOADING_MS = 10_000;
const MOST_LOADING_MS = 15_000;
/** A page that can't renew its sign-in shows the sign-in form within this time. */
const SIGNED_OUT_MS = 5000;
const LOOK_MS = 250;

interface Asked {
  type?: string;
  hasUserGesture?: boolean;
  request: { method: string; url: string };
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : '');

export type SessionRenewal = ReturnType<typeof makeSessionRenewal>;

export function makeSessionRenewal(
  source: SourceWindow,
  { page }: Pick<LoadedCore, 'page'>,
  onFound: () => void,
) {
  let arrivedAt = 0;
  /** Whether the present page sent a write by itself while loading. */
  let hasWritten = false;
  /** The links contain a session, but pages load without it too. */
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
      // some pages send refused writes without end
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
    /** Watches a page's requests. Call before it loads anything. */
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
        // a portal may have led to another application, which can be captured
        if (!['null', source.origin].includes(originOf(view.address))) source.hindrance = '';
        void renewal.isNeeded().catch(() => {});
      });
    },
    /** Whether the present page needs its writes or the session in its address to stay signed in. */
    async isNeeded(): Promise<boolean> {
      if (source.mode !== 'login' || source.hindrance) return source.hindrance !== '';
      if (trial) return trial;
      const { view } = source;
      const { address } = view;
      await pause(Math.max(0, arrivedAt + 1500 - Date.now())); // a page may send its first requests only after loading
      const isThere = view.address === address && originOf(address) === source.origin;
      if (!isThere || (await asksForSignIn(view))) return false;
      const isInAddress = !needsNoAddress && (await linksCarrySession(view)) === true;
      if (!hasWritten && !isInAddress) return false;
      trial ??= signsOut(withoutCredential(address)).finally(() => (trial = undefined));
      if (!(await trial)) {
        needsNoAddress ||= isInAddress;
        return false;
      }
      source.hindrance = isInAddress ? 'source_session_in_address' : 'source_renews_session';
      onFound();
      return true;
    },
  };
  return renewal;
}
