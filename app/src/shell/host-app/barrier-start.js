// Runs before the first script of every document in a view with a barrier. Nobody could judge what leaves by these roads:
// workers that outlive their page, direct connections, and what the browser sends once the page is gone.
{
  const roads = [
    'SharedWorker',
    'RTCPeerConnection',
    'webkitRTCPeerConnection',
    'WebTransport',
    'fetchLater',
  ];
  for (const name of roads) delete globalThis[name];
  delete Navigator.prototype.serviceWorker;

  // A document from before the seal may have asked to hear of its end. A frame of another site lives a moment longer than its
  // page, and what it sends then belongs to no view that could refuse it. These listeners are the first, so they decide.
  let isSealed = false;
  addEventListener('view-sealed', () => (isSealed = true), true);
  for (const type of ['pagehide', 'unload', 'visibilitychange', 'webkitvisibilitychange', 'freeze'])
    addEventListener(type, (event) => isSealed && event.stopImmediatePropagation(), true);
}
