// Runs before the first script of every document in a view that can be sealed (have its requests filtered). Removes
// what the filter would miss: workers that outlive their page, direct connections, and requests after the page is
// closed.
{
  const unfiltered = [
    'SharedWorker',
    'RTCPeerConnection',
    'webkitRTCPeerConnection',
    'WebTransport',
    'fetchLater',
  ];
  for (const name of unfiltered) delete globalThis[name];
  delete Navigator.prototype.serviceWorker;

  // Keeps documents that were open before the view was sealed from noticing their end. Frames of other sites live a
  // little longer than their page, and could send unfiltered requests then. These listeners run before the page's own.
  let isSealed = false;
  addEventListener('view-sealed', () => (isSealed = true), true);
  for (const type of ['pagehide', 'unload', 'visibilitychange', 'webkitvisibilitychange', 'freeze'])
    addEventListener(type, (event) => isSealed && event.stopImmediatePropagation(), true);
}
