// A capture without the rest of the app: the real window, the real check of the requests that leave it (`barrier.ts`),
// and the real crawler, on a practice app that saves changes.
import { expect, onTestFinished } from 'vitest';
import { practiceAccounts, startPracticePlatform } from '../../practice-platform/index.ts';
import type { KeptScreen } from '../../practice-platform/captures/area.ts';
import { startOldApplication } from '../../practice-platform/old-app/application.ts';
import { useShell, type Inspector } from '../../app/src/shell/index.ts';
import type { CaptureHost, Fields } from '../../app/src/switching/core/host.ts';
import type { CrawlSettings } from '../../app/src/switching/core/settings.ts';
import { loadCore } from '../../app/src/switching/crawler-core.ts';
import { makeCrawlerHost } from '../../app/src/switching/crawler-host.ts';
import { makeSourceWindow, type SourceWindow } from '../../app/src/switching/source-window.ts';
import { buildFolder } from '../support/build-folder.ts';
import { openBareShell } from '../support/bare-shell.ts';
import { until } from '../support/until.ts';

const quick = { settleQuietMs: 700, settleTimeoutMs: 20_000, delayMs: 50, hud: false, advisor: false };

export type Crawl = Awaited<ReturnType<typeof startCrawl>>;

/** Signs in and starts a capture at this path of the practice application. */
export async function startCrawl(place: string, settings: Partial<CrawlSettings> = {}) {
  const [application, platform, core, { shell, openWindow }] = await Promise.all([
    startOldApplication(),
    startPracticePlatform(),
    loadCore(buildFolder),
    openBareShell(),
  ]);
  useShell(shell);
  openWindow('<body>'); // without a window, the shell can't clear what pages have stored
  const cookie = `qve2_session=${platform.sessionToken(practiceAccounts[0]!.email)}`;
  const interruptions: string[] = [];
  const inspectors: Inspector[] = [];
  const onInterrupted = (reason: string) => {
    interruptions.push(reason);
    void engine.pause();
  };
  const source: SourceWindow = makeSourceWindow({
    origin: application.address,
    rules: core,
    show: true,
    barFiles: async () => new Response('<!doctype html>', { headers: { 'content-type': 'text/html' } }),
    onInterrupted,
    onChange() {},
    onArrival() {},
    async prepare(view) {
      const { inspect } = view;
      view.inspect = async () => {
        inspectors.push(await inspect());
        return inspectors.at(-1)!;
      };
      await pages.attach(view);
    },
  });
  const pages = makeCrawlerHost(source, { buildFolder, rules: core, permits: core.permits, onInterrupted });
  const kept: Fields = {};
  let summary: Fields | undefined;
  const host: CaptureHost = {
    ...pages.host,
    apiBase: () => platform.address,
    authFetch: (address, init) =>
      fetch(address, { ...init, headers: { ...(init.headers as Record<string, string>), cookie } }),
    storage: {
      local: {
        get: async (keys) => structuredClone(Object.fromEntries(keys.map((key) => [key, kept[key]]))),
        set: async (patch) => void Object.assign(kept, structuredClone(patch)),
        remove: async (keys) => keys.forEach((key) => delete kept[key]),
      },
    },
    notify() {},
    keepAlive() {},
    release() {},
    onPaused() {},
    onFinished: async (result) => void (summary = result),
  };
  const engine = core.createEngine(host, core.createClient(host));
  onTestFinished(async () => {
    await engine.stop().catch(() => {});
    await source.dispose();
    await platform.stop();
    await application.stop();
  });

  await source.open(`${application.address}/returned`); // opening this address signs the owner in, without a form
  const { view } = source;
  await until('the sign-in', () => view.address === `${application.address}/` && !view.isLoading);
  const start = application.address + place;
  await view.load(start);
  await source.setScanning(start);
  const before = application.writes().length; // by now the requests of the first page have arrived
  await engine.start({ startUrl: start, settings: { ...quick, ...settings } });
  const capture = async () => (await platform.area('captures')).captures()[0]!;

  return {
    ...{ application, platform, engine, source, interruptions, capture },
    /** Changes that the application has recorded since the start. */
    writes: () => application.writes().slice(before),
    /** Ends the crawler's debugging session, as the browser may do. */
    cutInspector: () => inspectors.at(-1)!.end(),
    async ended(within = 170_000): Promise<Fields> {
      const isPaused = () => {
        const status = engine.status();
        return status.active && status.status === 'paused';
      };
      await until('the end of the capture', () => summary ?? isPaused(), within);
      expect(engine.status(), 'a paused capture').toEqual({ active: false });
      return summary!;
    },
    screens: async () => [...(await capture()).screens.values()],
    /** Maps the labels of the first screen's controls to what pressing each control has done. */
    async effects() {
      const [first] = [...(await capture()).screens.values()];
      return effectsOf(first!);
    },
    /** The writes that were refused, each with the control that caused it. */
    async refused() {
      const rows = (await capture()).network.filter(({ resource_type }) => resource_type === 'BlockedWrite');
      return rows.map(({ method, url, request }) => {
        const { trigger } = request as { trigger?: { label: string } };
        return `${trigger?.label ?? ''}: ${String(method)} ${String(url).replace(/^\w+:\/\/[^/]+/, '')}`;
      });
    },
  };
}

export const effectsOf = ({ meta }: KeptScreen): Record<string, string> =>
  Object.fromEntries(
    (meta['interactive'] as { label: string; icon: string; effect: string }[])
      .filter(({ effect }) => effect)
      .map(({ label, icon, effect }) => [label || icon.slice(0, 4), effect]),
  );
