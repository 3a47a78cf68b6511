// The team canvas: a page that is placed over the main window's area for business screens. When the owner leaves the
// canvas, it is only hidden, so that it needn't load again.
import { businessChanged, tellWindow } from '../foundation/event-hub.ts';
import { rateLimit } from '../foundation/rate-limit.ts';
import { businessOfWork } from '../platform/business-scope.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import { newest } from '../shared/late-answers.ts';
import { teamOrigin } from '../shared/own-origin.ts';
import type { PageRect } from '../shared/page-rect.ts';
import { checkedPath } from '../shared/platform-path.ts';
import { canvasChannels, type PlacedBounds } from '../shared/records/team.ts';
import type { ShellView, ShellWindow, Stop } from '../shell/index.ts';
import { viewPlace } from './native-bounds.ts';
import { visibilityTeller } from './page-visibility.ts';
import { partitions } from './partitions.ts';
import { requireSession } from './session-cookie.ts';
import { openInBrowser, surroundings } from './surroundings.ts';
import { canvasPath, canvasQuery, isCanvas, websiteFor } from './live-team.ts';

interface Canvas {
  readonly host: ShellWindow;
  readonly view: ShellView;
  /** The team canvas's address, with the business and the owner's language. */
  url: string;
  readonly stops: Stop[];
  /** Tells the page whether it is visible, since it pauses while it is hidden. */
  readonly tellVisibility: () => void;
  /** Resolves when the page has loaded. Missing before the first show and after a failure. */
  loaded?: Promise<void>;
}

let canvas: Canvas | undefined;
let latest: PageRect = { x: 0, y: 0, width: 0, height: 0 };
/** Called with each show, hide and reset of the page, to recognise an outdated `showPlacedPage`. */
const begin = newest();

/** Shows the page at `rect`, in window pixels. Resolves when it has loaded, or if it was hidden before that. */
export async function showPlacedPage(name: string, rect?: PageRect): Promise<true> {
  if (name !== 'team') throw new Error('Unknown view');
  requireSession();
  const isWanted = begin();
  latest = rect ?? latest;
  canvas ??= makeCanvas();
  loadFor(canvas, businessOfWork());
  canvas.view.show(placeOf(canvas));
  canvas.tellVisibility();
  await (canvas.loaded ??= load(canvas)).catch((failure: unknown) => {
    if (!isWanted()) return;
    resetPlacedPages(); // a failed view could report its failure again during the next try
    throw failure;
  });
  return true;
}

export function movePlacedPage(rect?: PageRect) {
  latest = rect ?? latest;
  if (canvas?.view.place) canvas.view.show(placeOf(canvas));
}

export function hidePlacedPage() {
  begin();
  canvas?.view.hide();
  canvas?.tellVisibility();
}

/** Removes the team canvas. It is created anew when it is next shown. */
export function resetPlacedPages() {
  begin();
  const ending = canvas;
  canvas = undefined;
  ending?.stops.forEach((stop) => stop());
  ending?.view.remove();
}

export function reloadPlacedPage() {
  shownCanvas()?.view.reload();
}

export function openPlacedPageInBrowser() {
  const shown = shownCanvas();
  if (shown) leave(addressOf(shown));
}

/** The page's present path and query, for agents, without the values that the app has added. */
export function currentPlace(): string {
  const shown = shownCanvas();
  if (!shown) return '';
  const address = new URL(addressOf(shown));
  for (const ours of ['lang', 'desktop_device', 'embed', 'business']) address.searchParams.delete(ours);
  return cut(address.pathname + address.search, 300);
}

export function placedBounds(): Record<string, PlacedBounds> {
  if (!canvas) return {};
  const { radius: _radius, ...rect } = placeOf(canvas);
  return { team: { ...rect, native: rect, visible: canvas.view.place !== null } };
}

/**
 * Opens in the team canvas the item that the owner has clicked in the main window's feed of the live team. False if the
 * canvas isn't open.
 */
export function openFeedItem(key: string): boolean {
  canvas?.view.send(canvasChannels.feedOpen, cut(key, 300));
  return canvas !== undefined;
}

/** The team canvas's view, if it is visible. Used for the keyboard focus. */
export const canvasInSight = () => shownCanvas()?.view;

const shownCanvas = () => (canvas?.view.place ? canvas : undefined);

const addressOf = ({ view, url }: Canvas) => (isCanvas(view.address) ? view.address : url);

const placeOf = ({ host }: Canvas) => viewPlace({ ...latest, radius: 0 }, host.bounds().width);

function makeCanvas(): Canvas {
  const host = surroundings.mainWindow();
  if (!host) throw new Error('there is no window for the page');
  const view = host.addView({
    partition: partitions.team,
    background: '#08080b',
    bridge: { origin: teamOrigin, script: 'live-team-bridge.js' },
  });
  surroundings.followTextSize(view);
  keepToCanvas(view);

  const askForPlace = () => tellWindow('embed:replace');
  const isSeen = () => view.place !== null && (host.isVisible() || host.isMinimised());
  const tellVisibility = visibilityTeller(view, isSeen);
  const mayRepair = rateLimit(3, 60_000);
  const made: Canvas = {
    host,
    view,
    url: addressFor(businessOfWork()),
    tellVisibility,
    stops: [
      host.on('hidden', tellVisibility),
      host.on('shown', tellVisibility),
      host.on('placed', askForPlace),
      host.on('shown', askForPlace),
      host.on('closed', resetPlacedPages),
      // after a reload, the window's own page doesn't know that the team canvas is open
      host.page.on('loading', resetPlacedPages),
      businessChanged.listen((business) => loadFor(made, business)),
      view.on('gone', () => (mayRepair() ? view.reload() : delete made.loaded)),
    ],
  };
  return made;
}

const addressFor = (business: string) =>
  teamOrigin + canvasPath + canvasQuery({ embed: 'desktop', ...(business && { business }) });

/** Loads the page for another business. Requests of the old page still go to the old business. */
function loadFor(own: Canvas, business: string) {
  const url = addressFor(business);
  if (url === own.url) return;
  own.url = url;
  own.loaded = load(own);
  own.loaded.catch(() => {}); // `showPlacedPage` reports the failure, and its next call tries again
}

async function load(own: Canvas) {
  const { url } = own;
  const outcome = await own.view.load(url);
  if (outcome.loaded && outcome.status < 400) return;
  if (url !== own.url) return own.loaded; // meanwhile the page of another business is loading
  delete own.loaded;
  throw new Error(outcome.loaded ? `${canvasPath} -> ${outcome.status}` : outcome.reason);
}

function keepToCanvas(view: ShellView) {
  view.guard({
    mayNavigate(address) {
      const stays = isCanvas(address) && new URL(address).pathname.startsWith(canvasPath);
      if (!stays && !isPlatformFile(address)) leave(address);
      return stays;
    },
    wantsWindow: leave,
  });
  view.on('download', ({ address, name }) => {
    if (!isPlatformFile(address)) return leave(address);
    const { pathname, search } = new URL(address);
    // saved by the app, since the owner's browser may not be signed in
    surroundings
      .savePrivateFile(pathname + search, name)
      .catch((failure: unknown) => tellWindow('team:not-saved', messageOf(failure)));
  });
}

/** Whether the address is a file of the platform, which is downloaded instead of opened. */
const isPlatformFile = (address: string) =>
  isCanvas(address) && (checkedPath(new URL(address).pathname)?.startsWith('/api/') ?? false);

function leave(address: string) {
  openInBrowser(isCanvas(address) ? websiteFor(address) : address);
}
