// The window's page: one <controlledframe> for each view. It decides at once what can't wait for the main process
// (permissions, new windows) and reports what happened through the `shellEvent` binding.
const views = new Map();

const report = (view, event, detail = {}) =>
  globalThis.shellEvent?.(JSON.stringify({ view, event, ...detail }));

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

addEventListener('resize', () => report('', 'resize'));

// a display came or went, or one changed its size or its bars
void getScreenDetails().then((details) => {
  const changed = () => report('', 'displays');
  const watchEach = () => details.screens.forEach((one) => (one.onchange = changed));
  details.onscreenschange = () => (watchEach(), changed());
  watchEach();
});

globalThis.addView = (id, { partition, allow }) => {
  const frame = document.createElement('controlledframe');
  frame.partition = partition; // "persist:name" is kept on disk, any other name lives in memory
  frame.addEventListener('permissionrequest', (event) => {
    if (allow.includes(event.permission)) event.request.allow();
    else event.request.deny();
  });
  frame.addEventListener('newwindow', (event) => {
    event.window.discard();
    report(id, 'popup', { address: event.targetUrl });
  });
  frame.src = `about:blank#${id}`; // the main process recognises the new view by this address
  document.body.append(frame);
  views.set(id, frame);
};

globalThis.focusView = (id) => views.get(id).focus();
globalThis.reloadView = (id) => views.get(id).reload();
globalThis.removeView = (id) => {
  views.get(id)?.remove();
  views.delete(id);
};
