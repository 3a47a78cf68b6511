// Runs before the page's own scripts, in a view that an agent controls while the owner works elsewhere. Blocks
// printing, whose dialog would take the keyboard focus and block the page.
{
  const { apply } = Reflect;
  const { execCommand } = Document.prototype;
  const isPrinting = RegExp.prototype.exec.bind(/^print$/i);

  // documents from a service worker would bypass the rule against full screen
  delete Navigator.prototype.serviceWorker;

  /** Blocks the print button of the browser's PDF viewer. */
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
