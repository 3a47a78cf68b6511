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
}
