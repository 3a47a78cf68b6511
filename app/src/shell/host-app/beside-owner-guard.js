// Runs among the page's own scripts, before them, in a view that an agent drives while the owner works elsewhere: the
// dialog for printing would take the keyboard, and the page could do nothing while it stands.
{
  const { apply } = Reflect;
  const { execCommand } = Document.prototype;
  const isPrinting = RegExp.prototype.exec.bind(/^print$/i);

  // its documents would come past the rule that keeps them from filling the screen
  delete Navigator.prototype.serviceWorker;

  /** The browser's viewer of documents prints by a button of its own. */
  function endPrinting(event) {
    if (event.composedPath().some(({ id }) => id === 'print')) event.stopImmediatePropagation();
  }
  if (location.protocol === 'chrome-extension:') addEventListener('click', endPrinting, true);

  globalThis.print = () => {};
  Document.prototype.execCommand = function (command, showUi = false, value = '') {
    const name = `${command}`;
    return !isPrinting(name) && apply(execCommand, this, [name, showUi, value]);
  };
}
