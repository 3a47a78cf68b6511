// Runs in the window's page and, in a world of its own, at the start of every document of every view.
//
// It leaves the browser only the keys that type, edit or move. The window's shortcuts never reach another page: they
// are handed on to the window, and the keyboard goes there with them. The browser's menu never shows; text gets the one
// of `text-menu.js` unless the page has prevented the event. Only `npm run display` and journeys on the practice
// desktop see any of this.
import { ownOrigin } from '../../shared/own-origin.ts';
import { isOwnKey, keysOf, windowKeys } from '../../shared/shortcut-keys.ts';

{
  const report = (event, detail) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));
  const isOurs = location.hostname.endsWith('.zevovozo.localhost');

  /** Runs when the page's own handlers have had the event, also when one of them stops it on its way. */
  function afterThePage(event, last, run) {
    const done = new AbortController();
    setTimeout(() => done.abort());
    function passed(heard) {
      const isAtEnd = event.currentTarget === last && event.eventPhase !== Event.CAPTURING_PHASE;
      if (heard !== event || !(event.cancelBubble || isAtEnd)) return;
      done.abort();
      run();
    }
    for (const node of event.composedPath()) {
      for (const capture of [true, false])
        node.addEventListener(event.type, passed, { capture, signal: done.signal, passive: false });
    }
  }

  const zoomSteps = { '=': 'in', '+': 'in', '-': 'out', _: 'out', 0: 'reset', Numpad0: 'reset' };

  /** With Alt it may be AltGr, which types characters. */
  const hasCommand = (event) => (event.ctrlKey || event.metaKey) && !event.altKey;

  const isMac = navigator.platform.startsWith('Mac');
  const moves = /^(Arrow\w+|Home|End|Backspace|Delete|Insert|Enter)$/;
  const others = /^(Tab|Page(Up|Down)|ContextMenu|Dead|Process|Compose|Cut|Copy|Paste|Undo|Redo)$/;

  /**
   * The browser has a use for nearly any key: its menu, its windows, its tools, a reload that ends every view. So it keeps
   * only those that type, edit, move or close the window.
   */
  function isLeftToBrowser(event) {
    const { key, shiftKey, altKey } = event;
    const types = /^(\P{Cc}|Dead)$/u.test(key);
    if (event.keyCode === 229 || (types && event.getModifierState('AltGraph'))) return true; // 229: an input method has it
    if (isMac && !event.metaKey && (types || moves.test(key))) return true; // Option types there, and Control edits
    if (altKey) return !event.ctrlKey && !shiftKey && /^(ArrowUp|ArrowDown|F4| )$/.test(key);
    if (!hasCommand(event))
      return types || moves.test(key) || others.test(key) || key === (shiftKey ? 'F10' : 'Escape');
    if (moves.test(key)) return !(shiftKey && key === (isMac ? 'Backspace' : 'Delete'));
    // the browser goes by the key's place, also where that types a letter of another script
    const latin = /^[ -~]$/.test(key) ? key : event.code.replace(/^Key/, '');
    return (shiftKey ? /^[vz]$/i : isMac ? /^[abcimqvwxz]$/i : /^[abcivwxyz]$/i).test(latin);
  }

  /** The window's own page hears its shortcuts by itself, and an agent means its keys for the page it works in. */
  const handsKeysOn = !globalThis.isAgents && !(window === top && location.origin === ownOrigin);

  function isForWindow(event) {
    const keys = handsKeysOn && event.keyCode !== 229 && keysOf(event);
    return windowKeys.includes(keys) && !(isOurs && isOwnKey(event.composedPath()[0], keys));
  }

  /** Pressed after a shortcut, before the window has the owner's keys: they are meant for it too. */
  let late;
  /** On a busy machine the browser goes on sending keys here when this page has lost the focus. */
  const stragglersMs = 150;
  /** Whatever becomes of the window: a page isn't deaf for longer. */
  const mostLateMs = 4000;
  function pressOf({ key, code, ctrlKey, metaKey, shiftKey, altKey }) {
    return { key, code, ctrlKey, metaKey, shiftKey, altKey };
  }
  function handOn(event) {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (late) return void late.push(pressOf(event));
    late = [];
    const done = new AbortController();
    const end = () => {
      if (done.signal.aborted) return;
      done.abort();
      report('late-keys', { presses: late });
      late = undefined;
    };
    addEventListener('blur', () => setTimeout(end, stragglersMs), { signal: done.signal });
    // out of sight it gets none, and its timers are slow
    document.addEventListener('visibilitychange', end, { signal: done.signal });
    setTimeout(end, mostLateMs);
    report('shortcut', { press: pressOf(event) });
  }

  /** The window's own page may have a use for the key first. */
  function leavePage(event) {
    const leave = () => {
      if (!event.defaultPrevented) report('other-pane');
      event.preventDefault();
    };
    if (!handsKeysOn && !globalThis.isAgents) return afterThePage(event, window, leave);
    event.stopImmediatePropagation();
    leave();
  }

  // The keys of the text size, F6 and the window's shortcuts are taken here and nowhere else: no other page gets them. Every
  // other key reaches the page, and only the browser is kept from answering it.
  function onKey(event) {
    if (!event.isTrusted) return;
    if (late || isForWindow(event)) return handOn(event);
    const step = hasCommand(event) && (zoomSteps[event.key] ?? zoomSteps[event.code]);
    if (step) {
      event.preventDefault();
      event.stopImmediatePropagation();
      report('zoom', { step });
    } else if (event.key === 'F6') leavePage(event);
    else if (!isLeftToBrowser(event)) {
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

  // The window's page keeps the browser's menu away. Text gets one of ours, unless the page has shown its own.
  function onMenu(event) {
    if (!event.isTrusted) return;
    const [target] = event.composedPath();
    if (location.protocol === 'isolated-app:') event.preventDefault();
    setTimeout(() => {
      if (event.defaultPrevented || !(target instanceof Element)) return;
      const link = /^https?:.*/.exec(target.closest('a[href]')?.href)?.[0];
      globalThis.textMenuWish = { target, link, x: event.clientX, y: event.clientY };
      report('text-menu');
    });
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
    addEventListener('contextmenu', onMenu, true);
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
