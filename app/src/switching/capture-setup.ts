// Puts together the parts of one capture: the captured application's window, the bar above that application, and the
// crawler, which gets access to the window, the platform and the disk.
import { serveFiles } from '../foundation/serve-files.ts';
import { apiBase } from '../platform/address.ts';
import type { BarAction, CaptureStatus } from '../shared/records/capture.ts';
import type { CaptureOwner } from './capture-owner.ts';
import { makeControlBar } from './control-bar.ts';
import type { CaptureClient } from './core/client.ts';
import type { CaptureHost, Fields } from './core/host.ts';
import { loadCore } from './crawler-core.ts';
import { makeCrawlerHost } from './crawler-host.ts';
import { makeSessionRenewal } from './session-renewal.ts';
import { makeSourceWindow, type SourceWindow } from './source-window.ts';

interface CaptureSurroundings {
  buildFolder: string;
  pagesFolder: string;
  theme(): Promise<string>;
  show?: boolean;
  owner: CaptureOwner;
  /** False once this capture has been replaced or has ended. Later events of its parts then change nothing. */
  isCurrent(): boolean;
  status(): CaptureStatus;
  act(action: Exclude<BarAction, 'reload'>): Promise<unknown>;
  /** Called when the window was closed or can't be controlled any more. */
  onInterrupted(reason: string): void;
  /** Called when the platform has rejected the owner's session. */
  onRefused(): void;
  onPaused(reason: string, failure: string): void;
  onFinished(result: CaptureStatus): void;
  /** Called after `onFinished`, when the crawler has deleted its record of the capture and has nothing left to do. */
  onEnded(): void;
}

export type Capture = Awaited<ReturnType<typeof setUpCapture>>;

export async function setUpCapture(origin: string, surroundings: CaptureSurroundings) {
  const { buildFolder, pagesFolder, owner, isCurrent } = surroundings;
  const [core, theme] = await Promise.all([loadCore(buildFolder), surroundings.theme()]);
  const assertCurrent = () => {
    if (!isCurrent()) throw new Error('capture_session_ended');
  };
  assertCurrent();
  const onInterrupted = (reason: string) => {
    if (isCurrent()) surroundings.onInterrupted(reason);
  };
  const source: SourceWindow = makeSourceWindow({
    origin,
    rules: core,
    show: surroundings.show !== false,
    barFiles: serveFiles(pagesFolder, barHeaders),
    onInterrupted,
    onChange: () => void bar?.paint(),
    onArrival: () => bar?.forgetError(),
    async prepare(view) {
      await pages.attach(view);
      await renewal.follow(view);
    },
  });
  const pages = makeCrawlerHost(source, { buildFolder, rules: core, permits: core.permits, onInterrupted });
  const renewal = makeSessionRenewal(source, core, () => void bar.paint());
  const bar = makeControlBar(source, {
    getState: async () => surroundings.status(),
    onAction: surroundings.act,
    theme,
  });

  const host: CaptureHost = {
    ...pages.host,
    apiBase,
    /** Calls the platform for the crawler. Throws if the owner signed out, or if this capture was ended or replaced. */
    async authFetch(address, init) {
      owner.assertSignedIn();
      assertCurrent();
      const answer = await owner.callPlatform(address, init);
      assertCurrent();
      if (answer.status === 401) {
        owner.endCalls();
        surroundings.onRefused();
      }
      return answer;
    },
    storage: { local: owner.store },
    /** The crawler also passes a message, which is ignored, since the app shows its own. */
    notify: surroundings.onEnded,
    keepAlive: () => source.window?.keepAwake(true),
    release: () => source.window?.keepAwake(false),
    onPaused: (...why) => isCurrent() && surroundings.onPaused(...why),
    async onFinished(result) {
      if (!isCurrent()) return;
      const ended = result as unknown as CaptureStatus;
      await owner.keepSummary({ ...ended, active: false, gaps: [...source.gaps] });
      if (isCurrent()) surroundings.onFinished(ended);
    },
  };
  const client = core.createClient(host);
  const { uploadScreen } = client;
  client.uploadScreen = async (id, meta, files) => {
    const answer = await uploadScreen(id, meta, files);
    const screen = answer.screen?.id;
    if (isCurrent() && screen && 'shots' in meta && files['viewport'])
      await owner.keepScreen(id, screen, core.withoutSecrets(meta) as Fields, files);
    return answer;
  };
  const engine = core.createEngine(host, client satisfies CaptureClient);
  await engine.load();
  return {
    ...{ core, source, pages, engine, bar, renewal },
    /** The address at which the owner signs in to the captured application before pressing Start; otherwise empty. */
    pendingUrl: '',
    /** The address at which the crawl begins. Kept in case the start fails and the owner tries again. */
    startUrl: '',
  };
}

/** The headers of the page in the bar above the application. They allow the page to load only its own files. */
const barHeaders = {
  'content-security-policy':
    "default-src 'self'; img-src 'self' data:; style-src 'self' 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  'x-content-type-options': 'nosniff',
};
