// The page beside the conversation, hidden until there is something to show. The owner sees one page, but the preview
// has two views: one with the owner's session for the platform, and one without it for all other sites.
import { tellWindow } from '../foundation/event-hub.ts';
import { apiBase } from '../platform/address.ts';
import type { PageRect } from '../shared/page-rect.ts';
import type { PreviewAction, PreviewState } from '../shared/records/preview.ts';
import { isWebAddress } from '../shared/web-address.ts';
import type { ShellView, ShellWindow, Stop } from '../shell/index.ts';
import { backgroundOf, untilContent } from './has-content.ts';
import { viewPlace } from './native-bounds.ts';
import { partitions, sideOf, type Side } from './partitions.ts';
import { makePreviewHistory, type Step } from './preview-history.ts';
import { plantSession } from './session-cookie.ts';
import { openInBrowser, surroundings } from './surroundings.ts';

/** Hides the cookie notice on sites that agents build: it is meant for visitors, not for the owner. */
export const withoutCookieNotice = '#qve2-cookie-consent { display: none !important }';

/** The most redirects between the platform and other sites, in case two of them redirect to each other for ever. */
const mostCrossings = 20;
const unplacedSize = { width: 600, height: 800 };

/** One opened address. Code that has waited compares its visit with the current one, and stops if another has begun. */
interface Visit {
  readonly side: Side;
  readonly address: string;
  readonly crossings: number;
  /** Until "arrived", the view still shows the previous page. */
  stage: 'preparing' | 'asked' | 'arrived' | 'ready' | 'failed';
  background: string;
}

type Preview = ReturnType<typeof makePreview>;

let preview: Preview | undefined;
let wanted: PageRect | undefined;

const noPage: PreviewState = {
  url: '',
  title: '',
  loading: false,
  ready: false,
  back: false,
  forward: false,
  background: '',
};

export function openPreview(address: string): PreviewState {
  if (!isWebAddress(address) || !URL.canParse(address))
    throw new Error('only web addresses open in the preview');
  const host = surroundings.mainWindow();
  if (!host) throw new Error('there is no window for the preview');
  preview ??= makePreview(host);
  preview.open(address);
  return preview.state();
}

/** Moves the preview to `rect`, in the window's pixels. Without `rect` the preview stays in its place. */
export function placePreview(rect?: PageRect) {
  wanted = rect ?? wanted;
  preview?.lay();
}

export function hidePreview() {
  wanted = undefined;
  preview?.lay();
}

export function goInPreview(action: PreviewAction): PreviewState {
  if (action === 'back') preview?.walk(-1);
  else if (action === 'forward') preview?.walk(1);
  else if (action === 'reload') preview?.reload();
  else if (action === 'browser') openInBrowser(preview?.state().url ?? '');
  else if (action === 'stop') resetPreview();
  return preview?.state() ?? noPage;
}

/** The preview's view, if it is visible. Used for the keyboard focus. */
export const previewInSight = () => preview?.inSight();

/** Closes the page and forgets its history. */
export function resetPreview() {
  const ending = preview;
  preview = undefined;
  wanted = undefined;
  ending?.end();
}

function makePreview(host: ShellWindow) {
  const views = new Map<Side, ShellView>();
  const jointHistory = makePreviewHistory();
  let visit: Visit | undefined;
  let laid = '';
  let told = '';
  const stops: Stop[] = [
    host.on('placed', () => tellWindow('preview:replace')),
    host.on('closed', resetPreview),
    // after a reload, the window's own page doesn't know that the preview is open
    host.page.on('loading', resetPreview),
  ];

  function state(): PreviewState {
    const view = visit && views.get(visit.side);
    if (!visit || !view) return noPage;
    const { stage, background } = visit;
    const isThere = stage === 'arrived' || stage === 'ready';
    return {
      url: isThere ? view.address : visit.address,
      title: isThere ? view.title : '',
      loading: stage === 'ready' ? view.isLoading : stage !== 'failed',
      ready: stage === 'ready',
      back: jointHistory.has(-1),
      forward: jointHistory.has(1),
      background,
    };
  }

  function tell() {
    const now = state();
    if (!visit || JSON.stringify(now) === told) return;
    told = JSON.stringify(now);
    tellWindow('preview:state', now);
  }

  /** Shows, hides or moves the view. Called often; does something only after a change. */
  function lay() {
    const view = visit && views.get(visit.side);
    if (!visit || !view) return;
    const place = wanted && viewPlace(wanted, host.bounds().width);
    const how = visit.stage === 'ready' ? 'ready' : visit.stage === 'failed' ? 'failed' : 'loading';
    const next = JSON.stringify([visit.side, how, place]);
    if (next === laid) return;
    laid = next;
    if (how === 'loading') view.drawUnseen(place ?? unplacedSize);
    else if (how === 'ready' && place) view.show(place);
    else view.hide();
  }

  function reach(stage: Visit['stage']) {
    if (visit) visit.stage = stage;
    lay();
    tell();
  }

  async function begin({ side, address, entry }: Step, crossings = 0) {
    const left = visit && visit.side !== side ? views.get(visit.side) : undefined;
    const view = viewOf(side);
    const own: Visit = { side, address, crossings, stage: 'preparing', background: '' };
    visit = own;
    left?.hide();
    // stops the old page's sounds and videos
    if (left && isWebAddress(left.address)) void left.load('about:blank');
    reach('preparing');
    // a failure is ignored: the page then loads without the owner's session
    if (side === 'platform') await plantSession(view).catch(() => {});
    if (visit !== own) return;
    reach('asked');
    if (entry) view.returnTo(entry);
    else void view.load(address);
  }

  function open(address: string, crossings = 0) {
    void begin({ side: sideOf(address, apiBase()), address }, crossings);
  }

  async function reveal(view: ShellView, own: Visit) {
    const isWaiting = () => visit === own && own.stage === 'arrived';
    await untilContent(view, isWaiting);
    const background = await backgroundOf(view);
    if (visit !== own || (own.stage !== 'arrived' && own.stage !== 'ready')) return;
    own.background = background;
    reach('ready');
  }

  function fail(from: Visit, url: string, description: string) {
    visit = { ...from, address: url, stage: 'failed', background: '' };
    reach('failed');
    tellWindow('preview:failed', { url, description });
  }

  /** Opens a link or redirect from the platform to another site, or back. Each side has a view of its own. */
  function cross(from: Visit, address: string) {
    const crossings = from.stage === 'ready' ? 1 : from.crossings + 1;
    if (crossings > mostCrossings) return fail(from, address, 'ERR_TOO_MANY_REDIRECTS');
    // a page that redirects at once gets no step in the history: "back" would only redirect again
    if (from.stage === 'arrived') jointHistory.nextReplaces(true);
    open(address, crossings);
  }

  function viewOf(side: Side): ShellView {
    const known = views.get(side);
    if (known) return known;
    const view = host.addView({ partition: partitions[side], style: withoutCookieNotice });
    views.set(side, view);
    surroundings.followTextSize(view);

    /** The visit that this view is loading or showing. Without one, its events are about an old page. */
    const serving = () => (visit?.side === side && visit.stage !== 'preparing' ? visit : undefined);
    const follow = (address: string, method: string) => {
      const own = serving();
      if (!own || !isWebAddress(address)) return false;
      // a form's data can't be moved to the other view
      if (method !== 'GET' || sideOf(address, apiBase()) === side) return true;
      cross(own, address);
      return false;
    };
    view.guard({
      mayNavigate: follow,
      wantsWindow: (address) => follow(address, 'GET') && void view.load(address),
    });
    view.on('changed', tell);
    view.on('history', (history) => {
      const own = isWebAddress(history.address) ? serving() : undefined;
      jointHistory.moved(side, history, own !== undefined);
      // the view is at the address before any document has begun to load: only the fragment has changed, so none will
      if (own?.stage === 'asked' && history.address === new URL(own.address).href) {
        reach('arrived');
        void reveal(view, own);
      }
      tell();
    });
    view.on('loading', (address) => {
      if (serving()?.stage === 'asked' && isWebAddress(address)) reach('arrived');
    });
    view.on('document-ready', () => {
      const own = serving();
      if (own?.stage === 'failed') reach('arrived'); // the browser itself has tried again
      if (own && own.stage !== 'asked') void reveal(view, own);
    });
    view.on('failed', ({ address, reason }) => {
      const own = serving();
      if (own) fail(own, address || own.address, reason);
    });
    view.on('gone', (reason) => {
      const own = serving();
      if (own) fail(own, state().url, reason);
    });
    view.on(
      'download',
      ({ address, name }) => serving() && tellWindow('preview:file', { url: address, name }),
    );
    return view;
  }

  return {
    state,
    lay,
    inSight: () => [...views.values()].find(({ place }) => place !== null),
    open(address: string) {
      jointHistory.nextReplaces(false);
      open(address);
    },
    walk(distance: -1 | 1) {
      const step = jointHistory.go(distance);
      if (!step) return;
      const view = visit?.stage === 'ready' && visit.side === step.side && views.get(step.side);
      if (view && step.entry) view.returnTo(step.entry);
      else if (step.entry) void begin(step);
      else open(step.address); // the view has forgotten this page; `open` also picks the view
    },
    reload() {
      if (visit?.stage === 'ready') views.get(visit.side)?.reload();
      else open(state().url);
    },
    end() {
      visit = undefined;
      for (const stop of stops) stop();
      for (const view of views.values()) view.remove();
    },
  };
}
