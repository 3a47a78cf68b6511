// Runs in the window's page and, in a world of its own, at the start of every document of every view.
{
  const report = (event, detail) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));
  const isOurs = location.hostname.endsWith('.zevovozo.localhost');

  /** Runs when the page's own handlers have had the event, also when one of them stops it on its way. */
  function afterThePage(event, last, run) {
    const done = new AbortController();
    setTimeout(() => done.abort());
    function passed(heard) {
      if (heard !== event || !(event.cancelBubble || event.currentTarget === last)) return;
      done.abort();
      run();
    }
    for (const node of event.composedPath()) {
      node.addEventListener(event.type, passed, { signal: done.signal, passive: false });
    }
  }

  const zoomSteps = { '=': 'in', '+': 'in', '-': 'out', _: 'out', 0: 'reset', Numpad0: 'reset' };

  /** With Alt it may be AltGr, which types characters. */
  const hasCommand = (event) => (event.ctrlKey || event.metaKey) && !event.altKey;

  /** These would open browser windows, developer tools, history or printing, or end every view of the window by reloading it. */
  function isBrowserKey(event) {
    if (/^(F(1|3|5|6|7|11|12)|BrowserRefresh)$/.test(event.key)) return true;
    if (!hasCommand(event)) return false;
    // the browser goes by the key's place, also where that types a letter of another script
    const latin = /^[ -~]$/.test(event.key) ? event.key : event.code.replace(/^(Key|Digit)/, '');
    const keys = event.shiftKey ? 'bcdijmnoprt' : 'dfghjklnoprstu0123456789';
    return event.key === 'Tab' || (latin.length === 1 && keys.includes(latin.toLowerCase()));
  }

  // The keys of the text size and F6 are taken here and nowhere else: no page gets them. Every other key reaches the page,
  // and only the browser is kept from answering it.
  function onKey(event) {
    if (!event.isTrusted) return;
    const step = hasCommand(event) && (zoomSteps[event.key] ?? zoomSteps[event.code]);
    if (step || event.key === 'F6') {
      event.preventDefault();
      event.stopImmediatePropagation();
      report(step ? 'zoom' : 'other-pane', { step });
    } else if (isBrowserKey(event)) {
      // our handlers take a prevented key for one that is dealt with; a foreign page is not waited for
      if (isOurs) afterThePage(event, window, () => event.preventDefault());
      else event.preventDefault();
    }
  }

  // Ctrl with the wheel, unless the page has a use for it. A notch is one step; fingers send many small turns.
  const turnOfStep = 50;
  let turned = 0;
  function zoomByWheel(event) {
    if (event.defaultPrevented) return;
    event.preventDefault();
    turned = turned * event.deltaY > 0 ? turned + event.deltaY : event.deltaY;
    if (Math.abs(turned) < turnOfStep) return;
    report('zoom', { step: turned < 0 ? 'in' : 'out' });
    turned = 0;
  }
  function onWheel(event) {
    if (event.isTrusted && event.ctrlKey) afterThePage(event, document, () => zoomByWheel(event));
  }

  // Other addresses ask no server, so nobody could refuse them on the way; some would start a program of the computer.
  globalThis.navigation?.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    const mayStay = window !== top && /^(about|blob|data):/.test(url);
    if (!/^https?:/.test(url) && !mayStay && !sameDocument && event.downloadRequest === null)
      event.preventDefault();
  });

  // The browser's menu is of use only for text: to copy it, or to edit it.
  function onMenu(event) {
    const isText = event.target.closest?.(':read-write, a[href], img') || String(getSelection());
    if (!isText) event.preventDefault();
  }

  // A dropped file would replace the page.
  function onDrag(event) {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  }

  // The browser doesn't tell which window has the focus; the documents together do.
  const onFocus = () => report('focus', { focused: document.hasFocus() });

  function listen() {
    addEventListener('keydown', onKey, true);
    addEventListener('contextmenu', onMenu);
    for (const name of ['dragover', 'drop']) addEventListener(name, onDrag);
    for (const name of ['focus', 'blur']) addEventListener(name, onFocus);
    // on `window` it would never be called, nor when it is added before the document has its first element
    if (document.documentElement)
      document.addEventListener('wheel', onWheel, { capture: true, passive: false });
  }
  listen();
  // also after `document.open()`, which takes every listener away
  new MutationObserver(listen).observe(document, { childList: true });

  /** Tells a value of the top document, and each change of it. */
  function follow(name, read, node, changes) {
    let told = '';
    const tell = () => read() !== told && report(name, { [name]: (told = read()) });
    new MutationObserver(tell).observe(node, changes);
    tell();
  }

  document.addEventListener('DOMContentLoaded', () => {
    const root = document.documentElement;
    if (window !== top || !root) return;
    // The window's page takes the theme of the page it shows, so that nothing flashes when the next launch paints.
    if (isOurs) follow('theme', () => root.dataset.theme ?? '', root, { attributeFilter: ['data-theme'] });
    const anyText = { subtree: true, childList: true, characterData: true };
    follow('title', () => document.title.slice(0, 500), document.head ?? root, anyText);
  });
}
