// Collects the captured application's scripts, state and event handlers, and small files such as icons and fonts.
import type { CaptureClient, ScreenFiles } from './client.ts';
import type { Crawl } from './crawl-record.ts';
import type { CaptureHost, Fields } from './host.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { InventoryEntry } from './page/record/collect-page.ts';
import type { Asset } from './page/record/assets.ts';
import type { Queue } from './queue.ts';
import type { ScreenMeta } from './screen-meta.ts';
import { evidence } from './secrets.ts';
import { STAMP, type Seal } from './seal.ts';
import type { Settling } from './settling.ts';
import { parseUrl } from './parse-url.ts';
import { sameOrigin } from './url-identity.ts';

const MOST_MAP = 8_000_000;
const MOST_ASSETS_EACH_SCREEN = 25;
const MOST_REDIRECTS = 5;
const EVENT_TYPES = ['click', 'change', 'submit', 'input', 'keydown', 'keyup', 'mousedown', 'focus', 'blur'];
const GROUP = 'qve2sw';

export type CodeIntelligence = ReturnType<typeof makeCodeIntelligence>;

const base64Of = (bytes: Uint8Array) => {
  let text = '';
  for (let at = 0; at < bytes.length; at += 32_768)
    text += String.fromCharCode(...bytes.subarray(at, at + 32_768));
  return btoa(text);
};

/** The body of an answer. Undefined if it is longer than `most`; then the rest isn't read. */
async function bytesWithin(answer: Response, most: number): Promise<Uint8Array | undefined> {
  const parts: Uint8Array[] = [];
  let size = 0;
  const reader = answer.body?.getReader();
  for (;;) {
    const { done, value } = (await reader?.read()) ?? { done: true, value: undefined };
    if (done || !value) break;
    size += value.length;
    if (size > most) return void (await reader?.cancel());
    parts.push(value);
  }
  const all = new Uint8Array(size);
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

export function makeCodeIntelligence(
  crawl: Crawl,
  host: CaptureHost,
  client: CaptureClient,
  { exec, execAllFrames }: PageCalls,
  seal: Seal,
  { fetchText }: Settling,
  { isUnsafeNavigation }: Queue,
) {
  const isNew = (url: string) => {
    const { assetsSeen } = crawl.now;
    if (assetsSeen[url]) return false;
    assetsSeen[url] = true;
    return true;
  };

  async function send(
    url: string,
    kind: string,
    base64: string,
    type: string,
    size: number,
  ): Promise<boolean> {
    try {
      await client.uploadAsset(crawl.now.captureId, url, kind, base64, type);
    } catch {
      if (crawl.isRunning()) return false;
      delete crawl.now.assetsSeen[url]; // so that the file is sent when its page is captured again
      throw new Error('capture_interrupted');
    }
    crawl.count('assets');
    crawl.count('bytes', size);
    return true;
  }

  /** Uploads a text after hiding the secrets in it, since scripts may contain some. */
  const sendText = (url: string, kind: string, text: string, type: string) =>
    send(url, kind, base64Of(new TextEncoder().encode(String(evidence('scripts', text)))), type, text.length);

  const scriptRoom = () => (crawl.now.scriptBytes ?? 0) < crawl.now.settings.scriptBudgetBytes;
  const spend = (text: string) => void (crawl.now.scriptBytes = (crawl.now.scriptBytes ?? 0) + text.length);

  async function gatherScripts(meta: ScreenMeta, files: ScreenFiles) {
    const found = await exec(page.swScriptInventory, [{ maxInlineBytes: 200_000 }]);
    if (!found) return;
    Object.assign(meta, { scripts: found.scripts });
    if (found.inline) files['scripts'] = found.inline;
    for (const { url, vendor } of found.scripts) {
      if (vendor || !scriptRoom() || !isNew(url)) continue;
      const text = await fetchText(url, crawl.now.settings.scriptBytesEach);
      if (!text) continue;
      spend(text);
      if (await sendText(url, 'script', text, 'application/javascript')) await gatherSourceMap(url, text);
    }
  }

  async function gatherSourceMap(script: string, text: string) {
    const named = /sourceMappingURL=([^\s*]+)/.exec(text.slice(-400))?.[1] ?? '';
    const url = /^data:/i.test(named) ? undefined : parseUrl(named, script)?.href;
    if (!crawl.now.settings.sourceMaps || !named || !url || !scriptRoom() || !isNew(url)) return;
    const map = await fetchText(url, MOST_MAP);
    if (!/"sources(?:Content)?"/.test(map.slice(0, 2000))) return;
    spend(map);
    await sendText(url, 'sourcemap', map, 'application/json');
  }

  async function gatherState(meta: ScreenMeta, files: ScreenFiles) {
    const frames = await execAllFrames(page.swStateProbe, [{ maxBytes: 200_000 }], 'MAIN');
    const state = Object.fromEntries(
      frames.flatMap(({ frameId, result }) =>
        Object.entries(result?.state ?? {}).map(([key, value]) => [
          frameId ? `frame${frameId}:${key}` : key,
          value,
        ]),
      ),
    );
    if (!Object.keys(state).length) return;
    files['state'] = state;
    Object.assign(meta, { state_globals: Object.keys(state) });
  }

  async function gatherHandlers(meta: ScreenMeta) {
    const frames = await execAllFrames(page.swJqueryHandlers, [STAMP, 60], 'MAIN');
    const jquery_handlers = frames.flatMap(({ frameId, result }) =>
      (result?.handlers ?? []).map((one) => ({ frame: frameId, ...one })),
    );
    Object.assign(meta, { jquery_handlers });
    if (!seal.isAttached()) return;
    const controls = meta.interactive.slice(0, crawl.now.settings.listenersPerScreen);
    Object.assign(meta, { listeners: await cdpListeners(controls) });
  }

  async function cdpListeners(controls: InventoryEntry[]) {
    const found: object[] = [];
    for (const { swid, label } of controls) {
      try {
        const expression = `document.querySelector('[${STAMP}="${swid}"]')`;
        const { result } = await seal.command('Runtime.evaluate', { expression, objectGroup: GROUP });
        const { objectId } = result as { objectId?: string };
        if (!objectId) continue;
        const answer = await seal.command('DOMDebugger.getEventListeners', { objectId, depth: 1 });
        const events = (answer['listeners'] as Fields[])
          .filter(({ type }) => EVENT_TYPES.includes(String(type)))
          .slice(0, 6)
          .map(({ type, passive, handler }) => ({
            type,
            source: String((handler as Fields | undefined)?.['description'] ?? '')
              .replace(/\s+/g, ' ')
              .slice(0, 240),
            passive,
          }));
        if (events.length) found.push({ swid, label, events });
      } catch {
        // this control doesn't answer, but the others may
      }
    }
    await seal.command('Runtime.releaseObjectGroup', { objectGroup: GROUP }).catch(() => {});
    return found;
  }

  /** Loads a file, with the owner's cookies only if it belongs to the application. Each redirect is checked. */
  async function fetchAssetB64(url: string, maxBytes: number, credentialed: boolean) {
    try {
      let answer = await (credentialed ? host.sourceFetch(url) : host.outsideFetch(url));
      for (let hops = 0; answer.status >= 300 && answer.status < 400 && hops < MOST_REDIRECTS; hops++) {
        const next = parseUrl(answer.headers.get('location') ?? '', answer.url || url)?.href;
        await answer.body?.cancel();
        if (!next || isUnsafeNavigation(next) || sameOrigin(next, crawl.now.allowedOrigins)) return undefined;
        answer = await host.outsideFetch((url = next));
      }
      const bytes = answer.ok ? await bytesWithin(answer, maxBytes) : undefined;
      const content_type = answer.headers.get('content-type') ?? '';
      return bytes && { url, base64: base64Of(bytes), content_type, bytes: bytes.length };
    } catch {
      return undefined;
    }
  }

  const quietly = (work: Promise<unknown>) =>
    work.catch(() => {
      if (!crawl.isRunning()) throw new Error('capture_interrupted');
    });

  return {
    /** The JavaScript libraries that the page in the window and its frames use. */
    async libraries(): Promise<Record<string, string>> {
      const frames = await execAllFrames(page.swFrameworkProbe, [], 'MAIN').catch(() => []);
      return Object.assign({}, ...frames.map(({ result }) => result)) as Record<string, string>;
    },
    /** Adds scripts, state and event handlers to the screen's record, as far as they can be read. */
    async codeIntelligence(meta: ScreenMeta, files: ScreenFiles) {
      const { stateProbe, scripts, listeners } = crawl.now.settings;
      const cookie_names = (await exec(page.swCookieNames).catch(() => null)) ?? [];
      Object.assign(meta, { cookie_names });
      if (stateProbe) await quietly(gatherState(meta, files));
      if (scripts) await quietly(gatherScripts(meta, files));
      if (listeners) await quietly(gatherHandlers(meta));
    },
    async harvestAssets(meta: ScreenMeta) {
      const { maxAssets, assetBytesEach } = crawl.now.settings;
      const room = maxAssets - (crawl.now.stats.assets ?? 0);
      if (room <= 0) return;
      const { assetsSeen, allowedOrigins } = crawl.now;
      const all = [meta.assets, ...meta.frames_meta.map(({ assets }) => assets)].flat();
      const wanted = all
        .filter(
          (asset, at) =>
            asset.url && !assetsSeen[asset.url] && all.findIndex(({ url }) => url === asset.url) === at,
        )
        .map((asset) => ({ ...asset, priority: priorityOf(asset) }))
        .filter(({ priority, kind, rect }) => priority <= 4 || (kind === 'img' && (rect?.[2] ?? 0) <= 600))
        .sort((one, other) => one.priority - other.priority)
        .slice(0, Math.min(MOST_ASSETS_EACH_SCREEN, room));
      for (const { url, kind } of wanted) {
        isNew(url);
        if (isUnsafeNavigation(url)) {
          crawl.count('skipped');
          continue;
        }
        const file = await fetchAssetB64(url, assetBytesEach, sameOrigin(url, allowedOrigins));
        if (file) await send(url, kind, file.base64, file.content_type, file.bytes);
      }
    },
  };
}

function priorityOf({ kind, in_header }: Asset): number {
  if (kind === 'favicon') return 0;
  if (kind === 'font') return 1;
  if (in_header || /^(?:icon|svg-sprite|poster|mask)$/.test(kind)) return 2;
  return kind === 'bg' ? 4 : 6;
}
