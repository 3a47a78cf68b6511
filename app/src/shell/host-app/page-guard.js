// Handles keys, the wheel, menus and drops for the shell. Runs in each window's page, and at the start of every
// document of every view, in an isolated world.
//
// The browser only gets the keys that type, edit or move. The window's shortcuts never reach another page: they are
// sent to the window's own page, which also gets the focus. The browser's context menu is never shown; text has the
// menu of `text-menu.js`, unless the page has prevented the event. To see any of this, use `npm run display` or
// journeys on the practice desktop.
import { ownOrigin } from '../../shared/own-origin.ts';
import { isOwnKey, keysOf, windowKeys } from '../../shared/shortcut-keys.ts';

{
  const report = (event, detail) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));
  const isOurs = location.hostname.endsWith('.zevovozo.localhost');

  /** Calls `run` after all of the page's own listeners, even if one of them stops the event. */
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

  /** Whether Ctrl or Command is pressed, but not Alt: Ctrl and Alt may stand for AltGr, which types characters. */
  const hasCommand = (event) => (event.ctrlKey || event.metaKey) && !event.altKey;

  const isMac = navigator.platform.startsWith('Mac');
  const moves = /^(Arrow\w+|Home|End|Backspace|Delete|Insert|Enter)$/;
  const others = /^(Tab|Page(Up|Down)|ContextMenu|Dead|Process|Compose|Cut|Copy|Paste|Undo|Redo)$/;

  /**
   * Whether the browser may handle a key: only keys to type, to edit, to move in the page, and to close the window.
   * Most others open menus, windows or tools of the browser, or reload the whole window.
   */
  function isLeftToBrowser(event) {
    const { key, shiftKey, altKey } = event;
    const types = /^(\P{Cc}|Dead)$/u.test(key);
    // key code 229 means that an input method handles the key
    if (event.keyCode === 229 || (types && event.getModifierState('AltGraph'))) return true;
    // on macOS the Option key types characters, and the Control key moves and edits
    if (isMac && !event.metaKey && (types || moves.test(key))) return true;
    if (altKey) return !event.ctrlKey && !shiftKey && /^(ArrowUp|ArrowDown|F4| )$/.test(key);
    if (!hasCommand(event))
      return types || moves.test(key) || others.test(key) || key === (shiftKey ? 'F10' : 'Escape');
    if (moves.test(key)) return !(shiftKey && key === (isMac ? 'Backspace' : 'Delete'));
    // like the browser, uses the key's position if the key types no Latin letter
    const latin = /^[ -~]$/.test(key) ? key : event.code.replace(/^Key/, '');
    return (shiftKey ? /^[vz]$/i : isMac ? /^[abcimqvwxz]$/i : /^[abcivwxyz]$/i).test(latin);
  }

  /** Whether this page forwards the window's shortcuts. The window's own page and pages that agents control don't. */
  const handsKeysOn = !globalThis.isAgents && !(window === top && location.origin === ownOrigin);

  function isForWindow(event) {
    const keys = handsKeysOn && event.keyCode !== 229 && keysOf(event);
    return windowKeys.includes(keys) && !(isOurs && isOwnKey(event.composedPath()[0], keys));
  }

  /** Keys that were pressed after a shortcut, before the window's own page has the focus. They are forwarded too. */
  let late;
  /** How long keys may still arrive at this page after the page has lost the focus. */
  const stragglersMs = 150;
  /** The longest time for which this page forwards its keys after a shortcut. */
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
    // a hidden page gets no keys, and its timers are slow
    document.addEventListener('visibilitychange', end, { signal: done.signal });
    setTimeout(end, mostLateMs);
    report('shortcut', { press: pressOf(event) });
  }

  /** F6: moves the focus to another page, unless the window's own page handles the key. */
  function leavePage(event) {
    const leave = () => {
      if (!event.defaultPrevented) report('other-pane');
      event.preventDefault();
    };
    if (!handsKeysOn && !globalThis.isAgents) return afterThePage(event, window, leave);
    event.stopImmediatePropagation();
    leave();
  }

  // Handles the keys for the text size, F6 and the window's shortcuts. All others reach the page, not the browser.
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
      // our own pages get the key before it is prevented, since their listeners treat a prevented key as handled
      if (isOurs) afterThePage(event, window, () => event.preventDefault());
      else event.preventDefault();
    }
  }

  // Ctrl with the wheel changes the text size, unless the page handles it. One step may be many small turns of a
  // touchpad.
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

  // Blocks addresses that aren't web addresses. They can't be intercepted as requests, and may start a program.
  globalThis.navigation?.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    const mayStay = window !== top && /^(about|blob|data):/.test(url);
    if (!/^https?:/.test(url) && !mayStay && !sameDocument && event.downloadRequest === null)
      event.preventDefault();
  });

  // Replaces the browser's context menu by our own for text, unless the page shows a menu itself.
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

  // Refuses drops that the page doesn't handle, because a dropped file would replace the page.
  function onDrag(event) {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  }

  // every document reports its focus, since the browser doesn't tell which window has the focus
  const onFocus = () => report('focus', { focused: document.hasFocus() });

  function listen() {
    addEventListener('keydown', onKey, true);
    addEventListener('contextmenu', onMenu, true);
    for (const name of ['dragover', 'drop']) addEventListener(name, onDrag);
    for (const name of ['focus', 'blur']) addEventListener(name, onFocus);
    // the listener is added to `document`, and only when there is an element; otherwise it would never be called
    if (document.documentElement)
      document.addEventListener('wheel', onWheel, { capture: true, passive: false });
  }
  listen();
  // adds the listeners again after `document.open()`, which removes them all
  new MutationObserver(listen).observe(document, { childList: true });

  /** Reports a value of the top document, now and after each change. */
  function follow(name, read, node, changes) {
    let told = '';
    const tell = () => read() !== told && report(name, { [name]: (told = read()) });
    new MutationObserver(tell).observe(node, changes);
    tell();
  }

  document.addEventListener('DOMContentLoaded', () => {
    const root = document.documentElement;
    if (window !== top || !root) return;
    // the theme is stored for the next start, so that the window begins with the right colour
    if (isOurs) follow('theme', () => root.dataset.theme ?? '', root, { attributeFilter: ['data-theme'] });
    const anyText = { subtree: true, childList: true, characterData: true };
    follow('title', () => document.title.slice(0, 500), document.head ?? root, anyText);
  });
}
