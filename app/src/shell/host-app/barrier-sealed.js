// Runs before the first script of every document in a sealed view: no page hears that it is about to end or out of sight,
// since that is when it would save, and when the barrier may already be gone.
{
  const lastMoments = new Set(['pagehide', 'unload', 'visibilitychange', 'webkitvisibilitychange', 'freeze']);
  const listen = EventTarget.prototype.addEventListener;
  EventTarget.prototype.addEventListener = function addEventListener(type, ...others) {
    return lastMoments.has(String(type)) ? undefined : listen.call(this, type, ...others);
  };
  for (const type of lastMoments) {
    // for handlers in the markup
    listen.call(globalThis, type, (event) => event.stopImmediatePropagation(), true);
    for (const owner of [
      globalThis,
      Document.prototype,
      HTMLBodyElement.prototype,
      HTMLFrameSetElement.prototype,
    ])
      if (`on${type}` in owner) Object.defineProperty(owner, `on${type}`, { get: () => null, set() {} });
  }

  // What a link saves as a file is judged by the app alone, and would leave if the app were killed just then. As a plain
  // link it is judged at once. What the page has made itself asks nobody.
  const { removeAttribute } = Element.prototype;
  const { click } = HTMLElement.prototype;
  const { dispatchEvent } = EventTarget.prototype;
  const asPlainLink = (node) => {
    const isLink = /^(?:a|area)$/.test(node?.localName) && /^https?:/.test(node.protocol);
    if (isLink) removeAttribute.call(node, 'download');
  };
  const watchLinks = (root) => {
    for (const isEarly of [true, false])
      listen.call(root, 'click', (event) => event.composedPath().forEach(asPlainLink), isEarly);
    return root;
  };
  watchLinks(globalThis);
  const { attachShadow } = Element.prototype;
  Element.prototype.attachShadow = function (options) {
    return watchLinks(attachShadow.call(this, options)); // nobody outside a closed one hears which link was meant
  };
  HTMLElement.prototype.click = function () {
    asPlainLink(this); // one that stands in no document is heard by no listener
    return click.call(this);
  };
  EventTarget.prototype.dispatchEvent = function (event) {
    if (event?.type === 'click') asPlainLink(this);
    return dispatchEvent.call(this, event);
  };

  // What is tried here touches nothing of the owner's: the dialog for printing would lock the window until they close it,
  // and what they have copied is still to be pasted.
  globalThis.print = () => {};
  delete globalThis.documentPictureInPicture; // a window that stays above all others
  const { execCommand } = Document.prototype;
  Document.prototype.execCommand = function (command, ...others) {
    return !/^(?:print|copy|cut)$/i.test(command) && execCommand.call(this, command, ...others);
  };
}
