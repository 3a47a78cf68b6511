// Runs in the shell's own world of each document of a view with a clipboard of its own. The browser's events about the
// owner's clipboard end here, before the page hears them; it gets others in their stead, with what was copied in this view.
{
  const report = (event, detail) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));
  let target = document;

  /** False when the page has taken care of it. */
  const tellPage = (type, clipboardData) =>
    target.dispatchEvent(
      new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true, composed: true }),
    );

  /** With nothing in its data, the browser leaves the owner's clipboard as it is. */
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
      // a command within a command would do nothing
      if (event.type === 'cut') queueMicrotask(() => document.execCommand('delete'));
    }
    globalThis.keepCopied(Object.fromEntries([...data.types].map((type) => [type, data.getData(type)])));
  }

  function onPaste(event) {
    if (!event.isTrusted) return;
    takeOver(event);
    report('paste-copied');
  }

  /** What a page puts into these reaches the owner's clipboard too. */
  const keepFromPage = (event) => event.isTrusted && event.stopImmediatePropagation();

  /** As text: markup of one site could run scripts in another. */
  globalThis.pasteCopied = (texts) => {
    const data = new DataTransfer();
    for (const [type, text] of Object.entries(texts)) data.setData(type, text);
    const text = texts['text/plain'];
    if (tellPage('paste', data) && text) document.execCommand('insertText', false, text);
  };

  /** A shown PDF copies and pastes by itself, without any event. */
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
  new MutationObserver(listen).observe(document, { childList: true }); // `document.open()` takes every listener away
}
