// The page that lies over the pane of business screens. There is one, the team canvas. Once made it lives on, in sight
// or not, so that coming back to it starts nothing anew.
import { allowance } from '../foundation/allowance.ts';
import { businessChanged, tellWindow } from '../foundation/event-hub.ts';
import { businessOfWork } from '../platform/business-scope.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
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
  /** Names the business that it shows, and the language that the owner had when it was made. */
  url: string;
  readonly stops: Stop[];
  /** The page rests while nobody can see it. */
  readonly tellVisibility: () => void;
  /** Missing until it is first shown, and again after a failure. */
  loaded?: Promise<void>;
}

let canvas: Canvas | undefined;
let latest: PageRect = { x: 0, y: 0, width: 0, height: 0 };
/** Moved on by every show, hide and reset. */
let turn = 0;

/** In the window's pixels. Resolves once the page has loaded; a failure that nobody waits for any more is none. */
export async function showPlacedPage(name: string, rect?: PageRect): Promise<true> {
  if (name !== 'team') throw new Error('Unknown view');
  requireSession();
  const ownTurn = ++turn;
  latest = rect ?? latest;
  canvas ??= makeCanvas();
  loadFor(canvas, businessOfWork());
  canvas.view.show(placeOf(canvas));
  canvas.tellVisibility();
  await (canvas.loaded ??= load(canvas)).catch((failure: unknown) => {
    if (turn !== ownTurn) return;
    resetPlacedPages(); // a view that failed may tell of it once more, into the next try
    throw failure;
  });
  return true;
}

export function movePlacedPage(rect?: PageRect) {
  latest = rect ?? latest;
  if (canvas?.view.place) canvas.view.show(placeOf(canvas));
}

export function hidePlacedPage() {
  turn++;
  canvas?.view.hide();
  canvas?.tellVisibility();
}

/** The next show makes the page anew. */
export function resetPlacedPages() {
  turn++;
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

/** Where the owner is in the page, for an agent to read: path and query without what we put there. */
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

/** Tells the canvas which row of its feed the owner has pressed; false when there is no canvas. */
export function openFeedItem(key: string): boolean {
  canvas?.view.send(canvasChannels.feedOpen, cut(key, 300));
  return canvas !== undefined;
}

/** For whoever gives it the owner's keys. */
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
  const mayRepair = allowance(3, 60_000);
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
      // a window's page that starts anew knows nothing of what lies over it
      host.page.on('loading', resetPlacedPages),
      businessChanged.listen((business) => loadFor(made, business)),
      view.on('gone', () => (mayRepair() ? view.reload() : delete made.loaded)),
    ],
  };
  return made;
}

const addressFor = (business: string) =>
  teamOrigin + canvasPath + canvasQuery({ embed: 'desktop', ...(business && { business }) });

/** What the page of another business has begun still goes there, to its end. */
function loadFor(own: Canvas, business: string) {
  const url = addressFor(business);
  if (url === own.url) return;
  own.url = url;
  own.loaded = load(own);
  own.loaded.catch(() => {}); // told by the show that waits for it; the next one tries again
}

async function load(own: Canvas) {
  const { url } = own;
  const outcome = await own.view.load(url);
  if (outcome.loaded && outcome.status < 400) return;
  if (url !== own.url) return own.loaded; // another business's page took its place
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
    // the owner's browser may not be signed in
    surroundings
      .savePrivateFile(pathname + search, name)
      .catch((failure: unknown) => tellWindow('team:not-saved', messageOf(failure)));
  });
}

/** The page never goes there; it saves such a file. */
const isPlatformFile = (address: string) =>
  isCanvas(address) && (checkedPath(new URL(address).pathname)?.startsWith('/api/') ?? false);

function leave(address: string) {
  openInBrowser(isCanvas(address) ? websiteFor(address) : address);
}
