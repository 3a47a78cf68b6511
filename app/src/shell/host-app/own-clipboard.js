// Gives a view a separate clipboard. Runs in the shell's isolated world of each document. Stops the browser's clipboard
// events before the page gets them, and sends the page its own events with the texts that were copied in this view.
{
  const report = (event, detail) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));
  let target = document;

  /** Sends the page a clipboard event. Returns false if the page has handled the event. */
  const tellPage = (type, clipboardData) =>
    target.dispatchEvent(
      new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true, composed: true }),
    );

  /** Stops the browser's event. The event then has no data, so the browser doesn't change the owner's clipboard. */
  function takeOver(event) {
    event.preventDefault();
    event.stopImmediatePropagation();
    [target] = event.composedPath();
  }

  globalThis.keepCopied = (texts) => report('copied', { texts });

  function onCopy(event) {
    if (!event.isTrusted) return;
    takeOver(event);
    const data = new DataTransfer();
    const selected = String(getSelection());
    if (tellPage(event.type, data)) {
      if (!selected) return;
      data.setData('text/plain', selected);
      // deleted later, since a command inside another one does nothing
      if (event.type === 'cut') queueMicrotask(() => document.execCommand('delete'));
    }
    globalThis.keepCopied(Object.fromEntries([...data.types].map((type) => [type, data.getData(type)])));
  }

  function onPaste(event) {
    if (!event.isTrusted) return;
    takeOver(event);
    report('paste-copied');
  }

  /** Stops further events by which a page could write to the owner's clipboard. */
  const keepFromPage = (event) => event.isTrusted && event.stopImmediatePropagation();

  /** Sends the page the copied texts. If it doesn't use them itself, pastes only plain text: HTML may hold scripts. */
  globalThis.pasteCopied = (texts) => {
    const data = new DataTransfer();
    for (const [type, text] of Object.entries(texts)) data.setData(type, text);
    const text = texts['text/plain'];
    if (tellPage('paste', data) && text) document.execCommand('insertText', false, text);
  };

  /** Blocks copy and paste keys in a PDF, which fires no clipboard events. */
  function onKey(event) {
    if (!/^(?:embed|object)$/.test(event.target.localName)) return;
    const hasCommand = event.ctrlKey || event.metaKey;
    if (hasCommand ? /^(?:[cvx]|Insert)$/i.test(event.key) : /^(?:Insert|Delete)$/.test(event.key))
      event.preventDefault();
  }

  function listen() {
    addEventListener('keydown', onKey, true);
    for (const type of ['copy', 'cut']) addEventListener(type, onCopy, true);
    addEventListener('paste', onPaste, true);
    for (const type of ['beforecopy', 'beforecut', 'beforepaste']) addEventListener(type, keepFromPage, true);
  }
  listen();
  // `document.open()` removes all listeners, so they are added again
  new MutationObserver(listen).observe(document, { childList: true });
}
