// The page that fills each window and contains a <controlledframe> for each view. This page decides about permissions
// and new windows itself, since the browser needs the answer at once. It reports events by the binding `shellEvent`.
// Runs before the page is parsed, or later if the main process was busy.
const views = new Map();
const zooms = new WeakMap();
const aboveAll = 2 ** 31 - 1;

const report = (event, detail = {}) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));

function wearTheme(theme) {
  document.documentElement.dataset.hostTheme = theme;
  // the browser draws a border of this colour around a window that isn't maximised
  const edge = getComputedStyle(document.documentElement).getPropertyValue('--edge');
  document.querySelector('meta[name=theme-color]').content = edge;
}

globalThis.rememberTheme = (theme) => {
  wearTheme(theme);
  localStorage.setItem('theme', theme);
};

globalThis.becomePanel = () => {
  document.documentElement.classList.add('panel');
  wearTheme(document.documentElement.dataset.hostTheme);
};

addEventListener('resize', () => report('resize'));
document.addEventListener('visibilitychange', () => document.hidden || report('in-sight'));

// reports changes of the displays
void getScreenDetails().then((details) => {
  const changed = () => report('displays');
  const watchEach = () => details.screens.forEach((one) => (one.onchange = changed));
  details.onscreenschange = () => (watchEach(), changed());
  watchEach();
});

/**
 * Adds a view. `allow` holds, for each permission, the origin that gets it, or "*" for all origins. Resolves when the
 * empty page at `address` has loaded, so that its events aren't taken for those of the first real page.
 */
globalThis.addView = (view, { address, partition, allow, background, muted, hasBarrier, besideOwner }) => {
  const frame = document.createElement('controlledframe');
  frame.partition = partition;
  if (background) {
    frame.style.background = background;
    frame.setAttribute('allowtransparency', '');
  }
  frame.inert = true; // the view is hidden until it is placed
  frame.addEventListener('permissionrequest', ({ permission, request }) => {
    const origin = allow[permission];
    if (origin === '*' || (origin && origin === URL.parse(request.url)?.origin)) request.allow();
    else request.deny();
  });
  // called only after the view has loaded; if it were called earlier, a view in a second window would never load
  const refuseMenu = () => frame.contextMenus.addEventListener('show', (event) => event.preventDefault());
  frame.addEventListener('loadcommit', refuseMenu, { once: true });
  frame.addEventListener('newwindow', (event) => {
    event.window.discard();
    report('popup', { view, address: event.targetUrl });
  });
  frame.addEventListener('loadabort', (event) => {
    event.preventDefault(); // keeps the browser from logging the event
    if (event.isTopLevel) report('abort', { view, address: event.url, reason: event.reason });
  });
  frame.addEventListener('loadcommit', ({ isTopLevel }) => {
    if (!isTopLevel) return;
    if (muted) frame.setAudioMuted(true);
    if (zooms.has(frame)) void applyZoom(frame);
  });
  if (hasBarrier) judgeRequests(view, frame);
  if (besideOwner) keepInItsPlace(frame);
  frame.src = address; // the main process recognises the new view by this address
  document.body.append(frame);
  views.set(view, frame);
  if (address.startsWith('about:')) return;
  return new Promise((resolve) => frame.addEventListener('loadstop', () => resolve(), { once: true }));
};

/** By view, the rule for `judgeRequest`, which allows or refuses requests. The main process adds that function here. */
const rules = new Map();

globalThis.sealView = (view, rule) => void rules.set(view, rule);

/** Filters a view's requests, even if the main process has ended. Only `beforesendheaders` has the headers. */
function judgeRequests(view, frame) {
  const requests = frame.request.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    blocking: true,
    includeHeaders: 'all',
    includeRequestBody: true,
  });
  function judge(event) {
    if (!rules.has(view)) return;
    let refusal;
    try {
      refusal = globalThis.judgeRequest(rules.get(view), event.request);
    } catch (failure) {
      refusal = { failure: String(failure) };
    }
    if (!refusal) return;
    event.preventDefault();
    report('refused', { view, refusal });
  }
  requests.addEventListener('beforerequest', judge);
  requests.addEventListener('beforesendheaders', judge);
}

/** A content policy that forbids everything not listed here, such as opening windows and dialogs. */
const inItsPlace =
  'sandbox allow-scripts allow-same-origin allow-forms allow-downloads allow-top-navigation allow-storage-access-by-user-activation';

/** Matches exactly one content type: if there were several, the browser would use the last. */
const onlyPdf = /^application\/pdf *(;[^,]*)?$/i;

/**
 * Keeps a page from opening windows at all. Even one that is closed at once would give the page unprotected functions
 * of the browser. The rule against windows also blocks PDFs in frames, so such a frame gets a link to the PDF.
 */
function keepInItsPlace(frame) {
  const documents = frame.request.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    resourceTypes: ['main-frame', 'sub-frame'],
    blocking: true,
    includeHeaders: 'cors',
  });
  documents.addEventListener('headersreceived', (event) => {
    const { request, response } = event;
    const headers = new Headers(response.headers);
    const isPdf = onlyPdf.test(headers.get('content-type'));
    if (!isPdf) {
      headers.append('content-security-policy', inItsPlace);
      event.setResponseHeaders(headers);
    } else if (request.type === 'sub-frame') event.redirect(linkTo(request.url));
  });
}

function linkTo(url) {
  const link = document.createElement('a');
  Object.assign(link, {
    href: url,
    target: '_top',
    textContent: new URL(url).pathname.split('/').at(-1) || url,
  });
  return `data:text/html;charset=utf-8,${encodeURIComponent(link.outerHTML)}`;
}

/** Sets the zoom of this view only. Needed after each new document, since the browser resets the zoom. */
async function applyZoom(frame) {
  await frame.setZoomMode('per-view');
  await frame.setZoom(zooms.get(frame));
}

globalThis.zoomView = (view, factor) => {
  const frame = views.get(view);
  if (factor === 1 && !zooms.has(frame)) return;
  zooms.set(frame, factor);
  return applyZoom(frame);
};

/** The view with the keyboard focus. Clicks move the focus without an event in this document. */
let withKeys;
globalThis.noteKeys = (view) => (withKeys = views.get(view));

function giveKeys(frame) {
  withKeys?.focus(); // otherwise nothing happens if this document believes that `frame` has the focus already
  frame.focus();
  withKeys = frame;
}

/** Places a view. `how` is a value of `data-lies` in the style sheet, or "" to hide it. */
function lay(frame, how, style = {}) {
  const isInReach = how === 'filling' || how === 'shown';
  if (!isInReach && [withKeys, document.activeElement].includes(frame))
    giveKeys(document.querySelector('[data-lies=filling]'));
  frame.inert = !isInReach;
  frame.dataset.lies = how;
  Object.assign(frame.style, style);
}

globalThis.fillWindow = (view) => lay(views.get(view), 'filling');
globalThis.hideView = (view) => lay(views.get(view), '');

globalThis.showView = (view, { x, y, width, height, radius = 0 }, zIndex) => {
  const place = { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` };
  lay(views.get(view), 'shown', { ...place, borderRadius: `${radius}px`, zIndex });
};

/** Leaves one pixel of the view visible, since the browser doesn't draw a completely hidden one. */
globalThis.drawViewUnseen = (view, { width, height }) => {
  const corner = 'calc(100% - 1px)';
  const place = {
    left: corner,
    top: corner,
    width: `${width}px`,
    height: `${height}px`,
  };
  lay(views.get(view), 'unseen', { ...place, borderRadius: 0, zIndex: aboveAll });
};

/** Gives a view the focus within the window. Returns whether the view had the focus already. */
globalThis.focusView = (view) => {
  const frame = views.get(view);
  const hadKeys = (withKeys ?? document.activeElement) === frame;
  giveKeys(frame);
  return hadKeys;
};
globalThis.reloadView = (view) => views.get(view).reload();
globalThis.stopView = (view) => views.get(view).stop();
globalThis.removeView = (view) => {
  const frame = views.get(view);
  lay(frame, '');
  frame.remove();
  views.delete(view);
};

// The lock that keeps the computer awake. The browser releases it whenever the window is hidden.
let isAwake = false;
let lock;
globalThis.keepAwake = async (awake) => {
  isAwake = awake;
  if (!awake || document.hidden) {
    await lock?.release();
    lock = undefined;
  } else if (!lock || lock.released) lock = await navigator.wakeLock.request('screen');
};
document.addEventListener('visibilitychange', () => isAwake && void globalThis.keepAwake(true));

addEventListener('beforeunload', (event) => event.preventDefault()); // makes the browser ask before the window is closed

function begin() {
  wearTheme(localStorage.getItem('theme') ?? 'dark'); // the window has this colour until its view is drawn
  // a browser that can't run Isolated Web Apps shows this page too, but it can't contain views there
  report('ready', { canHoldViews: 'partition' in document.createElement('controlledframe') });
}
if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', begin);
else begin();
