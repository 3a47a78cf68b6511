// A page that makes frames of every kind again and again, and a site that serves it. The first script of each document
// checks whether the scripts that the app's shell adds to foreign pages ran before it.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';

/**
 * Whether the scripts have run that the app's shell adds to the pages of an agent's browser or of a captured
 * application.
 */
const isGuarded = `(!/native code/.test(Function.prototype.toString.call(Document.prototype.execCommand)) || !globalThis.RTCPeerConnection)`;
const tell = (kind: string) =>
  `top.postMessage({ kind: ${JSON.stringify(kind)}, isGuarded: ${isGuarded} }, '*')`;
const document = (kind: string) => `<body><script>${tell(kind)}</script>`;

/**
 * A page whose `output` counts the frames of each kind, and those whose own script ran before the scripts that the
 * app's shell adds.
 */
const framesPage = (rounds: number) => `<!doctype html><title>Frames</title><body><output></output><script>
  const near = location.origin, far = near.replace('localhost', '127.0.0.1');
  const text = (kind) => ${JSON.stringify(document('KIND')).replaceAll('<', '\\x3c')}.replace('KIND', kind);
  const at = (origin, kind, form = '') => origin + '/frame?' + new URLSearchParams({ kind, form });
  const data = (kind) => 'data:text/html,' + encodeURIComponent(text(kind));
  const blob = (kind) => URL.createObjectURL(new Blob([text(kind)], { type: 'text/html' }));
  const strict = { sandbox: 'allow-scripts' }, wide = { sandbox: 'allow-scripts allow-same-origin' };
  function put(attributes, name = 'iframe') {
    const node = document.createElement(name);
    for (const key in attributes) node.setAttribute(key, attributes[key]);
    document.body.append(node);
    return node;
  }
  const then = (frame, change) => frame.addEventListener('load', () => change(frame), { once: true });
  function nested(kind, depth) {
    const inner = depth ? nested(kind, depth - 1) : text(kind);
    return '<iframe sandbox="allow-scripts" srcdoc="' + inner.replaceAll('&', '&amp;').replaceAll('"', '&quot;') + '"></iframe>';
  }
  const kinds = {
    'text': (kind) => put({ srcdoc: text(kind) }),
    'text, strict': (kind) => put({ ...strict, srcdoc: text(kind) }),
    'text, wide': (kind) => put({ ...wide, srcdoc: text(kind) }),
    'text, strict, nested': (kind) => put({ srcdoc: nested(kind, 2) }),
    'text, strict, elsewhere': (kind) => put({ src: at(far, kind, 'holds strict text') }),
    'text, strict, in the place of another site': (kind) => (put({ ...strict, src: at(far, 'other') }).srcdoc = text(kind)),
    'text, strict from now on': (kind) => then(put({ srcdoc: '' }), (frame) => Object.assign(frame, strict, { srcdoc: text(kind) })),
    'data': (kind) => put({ src: data(kind) }),
    'data, strict': (kind) => put({ ...strict, src: data(kind) }),
    'data, object': (kind) => put({ type: 'text/html', data: data(kind) }, 'object'),
    'blob': (kind) => put({ src: blob(kind) }),
    'blob, strict': (kind) => put({ ...strict, src: blob(kind) }),
    'script': (kind) => put({ src: 'javascript:' + JSON.stringify(text(kind)) }),
    'written': (kind) => put({}).contentDocument.write(text(kind)),
    'same site': (kind) => put({ src: at(near, kind) }),
    'same site, strict': (kind) => put({ ...strict, src: at(near, kind) }),
    'same site, strict by itself': (kind) => put({ src: at(near, kind, 'strict') }),
    'other site': (kind) => put({ src: at(far, kind) }),
    'other site, strict': (kind) => put({ ...strict, src: at(far, kind) }),
    'other site, strict by itself': (kind) => put({ src: at(far, kind, 'strict') }),
    'other site, embedded': (kind) => put({ type: 'text/html', src: at(far, kind) }, 'embed'),
    'drawing': (kind) => put({ src: at(near, kind, 'drawing') }),
  };
  const started = {}, early = {};
  addEventListener('message', ({ data: { kind, isGuarded } }) => {
    started[kind] = (started[kind] ?? 0) + 1;
    if (!isGuarded) early[kind] = (early[kind] ?? 0) + 1;
  });
  async function run() {
    for (let round = 1; round <= ${rounds}; round++) {
      for (const kind in kinds) kinds[kind](kind);
      const isComplete = () => Object.keys(kinds).every((kind) => started[kind] >= round);
      for (let wait = 0; wait < 100 && !isComplete(); wait++) await new Promise((go) => setTimeout(go, 50));
      for (const frame of document.querySelectorAll('iframe, object, embed')) frame.remove();
    }
    const missing = Object.keys(kinds).filter((kind) => !started[kind]);
    document.querySelector('output').textContent = JSON.stringify({ missing, early, started });
  }
  run();
</script>`;

export async function serveEveryFrame(rounds: number): Promise<string> {
  const server = createServer(({ url = '' }, answer) => {
    const { pathname, searchParams } = new URL(url, 'http://localhost');
    const [kind, form] = ['kind', 'form'].map((name) => searchParams.get(name) ?? '') as [string, string];
    answer.setHeader('content-type', form === 'drawing' ? 'image/svg+xml' : 'text/html');
    if (form === 'strict') answer.setHeader('content-security-policy', 'sandbox allow-scripts');
    if (pathname !== '/frame') answer.end(framesPage(rounds));
    else if (form === 'drawing')
      answer.end(`<svg xmlns="http://www.w3.org/2000/svg"><script>${tell(kind)}</script></svg>`);
    else if (form === 'holds strict text')
      answer.end(
        `<iframe sandbox="allow-scripts" srcdoc="${document(kind).replaceAll('"', '&quot;')}"></iframe>`,
      );
    else answer.end(document(kind));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, 'listening');
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}
