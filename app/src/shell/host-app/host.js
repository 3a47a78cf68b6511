// The window's page: one <controlledframe> for each view. It decides at once what can't wait for the main process
// (permissions, new windows) and reports what happened through the `shellEvent` binding.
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

// shown until the view's first paint, so that a window in the light theme doesn't open dark
wearTheme(localStorage.getItem('theme') ?? 'dark');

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

// a display came or went, or one changed its size or its bars
void getScreenDetails().then((details) => {
  const changed = () => report('displays');
  const watchEach = () => details.screens.forEach((one) => (one.onchange = changed));
  details.onscreenschange = () => (watchEach(), changed());
  watchEach();
});

/**
 * `allow` names, for each permission as the element calls it, the one origin that gets it, or "*". Resolves once the empty
 * page at `address` stands, so that nobody takes its load for that of the first real one.
 */
globalThis.addView = (view, { address, partition, allow, background, muted, hasBarrier, besideOwner }) => {
  const frame = document.createElement('controlledframe');
  frame.partition = partition;
  if (background) {
    frame.style.background = background;
    frame.setAttribute('allowtransparency', '');
  }
  frame.inert = true; // out of sight until it is placed
  frame.addEventListener('permissionrequest', ({ permission, request }) => {
    const origin = allow[permission];
    if (origin === '*' || (origin && origin === URL.parse(request.url)?.origin)) request.allow();
    else request.deny();
  });
  // not before the view stands: in a further window it would then never come
  const refuseMenu = () => frame.contextMenus.addEventListener('show', (event) => event.preventDefault());
  frame.addEventListener('loadcommit', refuseMenu, { once: true });
  frame.addEventListener('newwindow', (event) => {
    event.window.discard();
    report('popup', { view, address: event.targetUrl });
  });
  frame.addEventListener('loadabort', (event) => {
    event.preventDefault(); // else it is written to the console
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

/** Of views that are sealed: what `judgeRequest` goes by. The app brings that function. */
const rules = new Map();

globalThis.sealView = (view, rule) => void rules.set(view, rule);

/** This holds also when nobody listens any more. Headers are known only at the second step. */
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

/** All that a document may do which isn't named here, such as opening windows and dialogs, the browser itself refuses to it. */
const inItsPlace =
  'sandbox allow-scripts allow-same-origin allow-forms allow-downloads allow-top-navigation allow-storage-access-by-user-activation';

/** Of several types the browser takes the last, and runs what it names. */
const onlyPdf = /^application\/pdf *(;[^,]*)?$/i;

/**
 * A window that is taken away at once has given the page its functions by then: the browser's own, untouched by the shell's
 * scripts. So there is none. Such a document can't show a PDF within itself: there stands a link to it.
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

/** Left alone, the browser keeps one zoom for each site, and forgets a view's own with each new document. */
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

/** The view that has the keys. A click takes them there, and this document doesn't hear of it. */
let withKeys;
globalThis.noteKeys = (view) => (withKeys = views.get(view));

function giveKeys(frame) {
  withKeys?.focus(); // else nothing happens for a view that this document still takes for the focused one
  frame.focus();
  withKeys = frame;
}

/** `how` is a rule of the style sheet; nothing for a view that rests. */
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

/** Only what has a pixel on top, and inside the window, is drawn for certain. */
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

/** The window itself may be out of focus: this says where its keys would go. Answers whether they went there already. */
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

// The browser lets go of the lock whenever the window is out of sight.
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
