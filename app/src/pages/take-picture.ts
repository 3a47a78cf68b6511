// Takes a picture of a web page, in an invisible, muted view, when the page has stopped changing.
import { dataAddress } from '../foundation/data-address.ts';
import { inTime } from '../foundation/in-time.ts';
import { asNumber } from '../foundation/outside-values.ts';
import { apiBase } from '../platform/address.ts';
import { cut } from '../shared/cut.ts';
import type { PagePicture } from '../shared/records/preview.ts';
import { isWebAddress } from '../shared/web-address.ts';
import type { ShellView } from '../shell/index.ts';
import { partitions, sideOf, type Side } from './partitions.ts';
import { withoutCookieNotice } from './preview.ts';
import { plantSession } from './session-cookie.ts';
import { surroundings } from './surroundings.ts';

const size = { width: 1440, height: 900 };
const form = { maxWidth: 960, jpegQuality: 84 };
const style = `${withoutCookieNotice} * { scrollbar-width: none !important }`;

const loadMs = 15_000;
const readings = 24;
const readingMs = 2000;
const betweenReadingsMs = 400;
const entranceMs = 900;
const pictureMs = 5000;
/** A page whose `measure` is at most this counts as empty. */
const tooLittle = 40;
const mostCrossings = 5;

/** The page's amount of text and pictures; 0 for an error page or a placeholder ("esOrbit") of the platform. */
const measure = `(() => {
  const [{ responseStatus = 200 } = {}] = performance.getEntriesByType('navigation');
  if (!document.body || !location.protocol.startsWith('http') || responseStatus >= 400) return 0;
  if (document.querySelector('[style*="esOrbit"]')) return 0;
  const pictures = [...document.images].filter((image) => image.complete && image.naturalWidth > 80);
  return document.body.innerText.trim().length + 200 * pictures.length;
})()`;

/** Takes the picture; null if the page is empty or doesn't load, or can't be drawn. Fails when `signal` is aborted. */
export async function takePicture(
  address: string,
  signal: AbortSignal,
  crossings = 0,
): Promise<PagePicture | null> {
  const host = surroundings.mainWindow();
  if (!host || host.isMinimised() || crossings > mostCrossings) return null; // a minimised window draws nothing
  const side = sideOf(address, apiBase());
  const view = host.addView({ partition: partitions[side], muted: true, style });
  view.drawUnseen(size);

  const ended = new AbortController();
  function end() {
    if (!ended.signal.aborted) view.remove();
    ended.abort();
  }
  signal.addEventListener('abort', end, { signal: ended.signal });
  const givenUp = new Promise<null>((resolve) => ended.signal.addEventListener('abort', () => resolve(null)));
  let beyond: string | undefined;
  keepToSide(view, side, (next) => {
    beyond = next;
    end();
  });

  const picture = await Promise.race([givenUp, pictureOf(view, address, side, ended.signal)]).finally(end);
  signal.throwIfAborted();
  return beyond ? takePicture(beyond, signal, crossings + 1) : picture;
}

/** Blocks redirects from the platform to other sites and back. `leadsOver` then opens them in the other partition. */
function keepToSide(view: ShellView, side: Side, leadsOver: (address: string) => void) {
  view.guard({
    mayNavigate(address, method) {
      if (!isWebAddress(address)) return false;
      if (method !== 'GET' || sideOf(address, apiBase()) === side) return true;
      leadsOver(address);
      return false;
    },
    wantsWindow() {},
  });
}

async function pictureOf(view: ShellView, address: string, side: Side, ended: AbortSignal) {
  // a failure is ignored: the page then loads without the owner's session
  if (side === 'platform') await plantSession(view).catch(() => {});
  ended.throwIfAborted();
  const outcome = await inTime(loadMs, view.load(address));
  if (outcome && (!outcome.loaded || outcome.status >= 400)) return null;
  if ((await settledMeasure(view, ended)) <= tooLittle) return null;
  await pause(entranceMs);
  ended.throwIfAborted();
  const bytes = await inTime(pictureMs, view.picture(form));
  if (!bytes?.length) return null;
  return { src: await dataAddress('image/jpeg', bytes), title: cut(view.title, 120) };
}

/** Measures the page until two measures are equal, or `readings` times if it never stops changing. */
async function settledMeasure(view: ShellView, ended: AbortSignal): Promise<number> {
  let before = 0;
  for (let reading = 1; ; reading++) {
    ended.throwIfAborted();
    const now = asNumber(await inTime(readingMs, view.run(measure)).catch(() => 0));
    if (reading === readings || (now > tooLittle && now === before)) return now;
    before = now;
    await pause(betweenReadingsMs);
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
