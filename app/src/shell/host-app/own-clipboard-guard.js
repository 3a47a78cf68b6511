// Runs before the page's own scripts, in a view with a separate clipboard. The page never gets the browser's clipboard
// events before `own-clipboard.js`. Keeps references to functions that the page could replace later.
{
  const { apply } = Reflect;
  const { addEventListener, removeEventListener } = EventTarget.prototype;
  const { preventDefault, stopImmediatePropagation } = Event.prototype;
  const { execCommand } = Document.prototype;
  const { get: windowOf } = Object.getOwnPropertyDescriptor(Document.prototype, 'defaultView');
  const { get: isActive } = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive');
  const isWished = isActive.bind(navigator.userActivation);
  const isClipboard = RegExp.prototype.exec.bind(/^(?:before)?(?:copy|cut|paste)$/i);
  const known = new WeakMap();
  const [find, keep] = [known.get.bind(known), known.set.bind(known)];

  /** Wraps a listener for clipboard events so that it misses the browser's own: the shell sends others instead. */
  function deafened(listener) {
    if ((typeof listener !== 'object' && typeof listener !== 'function') || !listener) return listener;
    const before = find(listener);
    if (before) return before;
    const heard = function (event) {
      if (event.isTrusted) return undefined;
      return typeof listener === 'function' ? apply(listener, this, [event]) : listener.handleEvent(event);
    };
    keep(listener, heard);
    return heard;
  }
  const forClipboard = (call) =>
    function (type, listener, options) {
      const name = `${type}`;
      return apply(call, this, [name, isClipboard(name) ? deafened(listener) : listener, options]);
    };
  EventTarget.prototype.addEventListener = forClipboard(addEventListener);
  EventTarget.prototype.removeEventListener = forClipboard(removeEventListener);
  // `when` is another function by which a page can listen to events
  const { when } = EventTarget.prototype;
  const filter = globalThis.Observable?.prototype.filter;
  if (when)
    EventTarget.prototype.when = function (type, options) {
      const name = `${type}`;
      const events = apply(when, this, [name, options]);
      return isClipboard(name) ? apply(filter, events, [({ isTrusted }) => !isTrusted]) : events;
    };

  /** Cancels copying just after `document.open()`, when the shell doesn't listen yet. */
  function end(event) {
    if (!event.isTrusted) return;
    apply(preventDefault, event, []);
    apply(stopImmediatePropagation, event, []);
  }
  function run(page, command, showUi, value) {
    const view = apply(windowOf, page, []);
    const turn = (call) => {
      if (!view) return;
      for (const type of ['beforecopy', 'beforecut', 'copy', 'cut']) apply(call, view, [type, end, true]);
    };
    turn(addEventListener);
    try {
      return apply(execCommand, page, [command, showUi, value]);
    } finally {
      turn(removeEventListener);
    }
  }
  Document.prototype.execCommand = function (command, showUi = false, value = '') {
    return run(this, `${command}`, showUi, value);
  };

  // Replaces the clipboard functions, which the browser denies here: they would use the owner's clipboard.
  const refuse = () => {
    throw new DOMException('Write permission denied.', 'NotAllowedError');
  };
  function copy(texts) {
    if (!isWished()) refuse();
    function fill(event) {
      if (event.isTrusted) return;
      for (const type in texts) event.clipboardData.setData(type, texts[type]);
      apply(preventDefault, event, []);
      apply(stopImmediatePropagation, event, []);
    }
    apply(addEventListener, globalThis, ['copy', fill, true]);
    try {
      run(document, 'copy', false, '');
    } finally {
      apply(removeEventListener, globalThis, ['copy', fill, true]);
    }
  }
  if (globalThis.Clipboard) {
    Clipboard.prototype.writeText = async (text) => copy({ 'text/plain': `${text}` });
    Clipboard.prototype.write = async ([item]) => {
      const texts = {};
      for (const type of item.types) {
        if (type.startsWith('text/')) texts[type] = await (await item.getType(type)).text();
      }
      copy(texts);
    };
  }
}
