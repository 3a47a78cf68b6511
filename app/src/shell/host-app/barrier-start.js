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
}
