// Runs before the first script of every document in a sealed view (whose requests are filtered). Keeps pages from
// noticing that they are closed or hidden, since they might save something then, when the filter may be gone already.
{
  const lastMoments = new Set(['pagehide', 'unload', 'visibilitychange', 'webkitvisibilitychange', 'freeze']);
  const listen = EventTarget.prototype.addEventListener;
  EventTarget.prototype.addEventListener = function addEventListener(type, ...others) {
    const name = `${type}`;
    return lastMoments.has(name) ? undefined : listen.call(this, name, ...others);
  };
  // `when` is another function by which a page can listen to events
  const { when } = EventTarget.prototype;
  if (when)
    EventTarget.prototype.when = function (type, options) {
      const name = `${type}`;
      return when.call(this, lastMoments.has(name) ? 'never' : name, options);
    };
  // also stops handlers that the markup names, such as `onpagehide`
  const stop = (event) => event.stopImmediatePropagation();
  const stopThem = () => lastMoments.forEach((type) => listen.call(globalThis, type, stop, true));
  stopThem();
  // `document.open()` removes all listeners, so they are added again
  new MutationObserver(stopThem).observe(document, { childList: true });
  for (const type of lastMoments) {
    for (const owner of [
      globalThis,
      Document.prototype,
      HTMLBodyElement.prototype,
      HTMLFrameSetElement.prototype,
    ])
      if (`on${type}` in owner) Object.defineProperty(owner, `on${type}`, { get: () => null, set() {} });
  }

  // Turns download links into normal links, whose requests the filter in the browser sees. Downloads are only checked
  // by the app's process, which might be killed just then. Files that the page has made itself need no request.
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
    // listeners outside a closed shadow root aren't told which link in it was clicked
    return watchLinks(attachShadow.call(this, options));
  };
  HTMLElement.prototype.click = function () {
    asPlainLink(this); // listeners miss links that aren't in the document
    return click.call(this);
  };
  EventTarget.prototype.dispatchEvent = function (event) {
    if (event?.type === 'click') asPlainLink(this);
    return dispatchEvent.call(this, event);
  };

  // Blocks printing, whose dialog would lock the window, and copying, which would replace the owner's clipboard.
  globalThis.print = () => {};
  delete globalThis.documentPictureInPicture; // this feature would open a window above all others
  const { execCommand } = Document.prototype;
  Document.prototype.execCommand = function (command, ...others) {
    return !/^(?:print|copy|cut)$/i.test(command) && execCommand.call(this, command, ...others);
  };
}
