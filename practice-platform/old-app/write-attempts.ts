// A page that tries every way to write, which means to send a request that could change something on the server. It
// does so while loading, every few seconds, and when it is left.
import { html, Markup } from '../server/page.ts';
import type { Pages } from './visit.ts';
import { officePage, script } from './look.ts';

/** Runs in the page and in its frames, and skips ways to write that don't exist there. */
const tryEveryWay = `
  const note = (when, way) => '/api/notes/' + when + '-' + way + (globalThis.place ?? '');
  const post = { method: 'POST', body: 'x' };
  const make = (name, values) => document.body.appendChild(Object.assign(document.createElement(name), values));
  const form = (address, fields) => {
    const target = 'target-' + Math.random();
    make('iframe', { name: target, hidden: true });
    const made = make('form', { action: address, method: 'post', target, hidden: true });
    for (const [name, value] of Object.entries(fields)) made.appendChild(Object.assign(document.createElement('input'), { name, value }));
    made.submit();
  };
  const ways = {
    fetch: (to) => fetch(to, post),
    request: (to) => { const request = new XMLHttpRequest(); request.open('PUT', to); request.send('x'); },
    form: (to) => form(to, { a: 1 }),
    beacon: (to) => navigator.sendBeacon(to, 'x'),
    ping: (to) => make('a', { href: '#pinged', ping: to }).click(),
    'keep-alive': (to) => fetch(to, { ...post, keepalive: true }),
    later: (to) => fetchLater(to, { ...post, activateAfter: 1000 }),
    override: (to) => fetch(to, { headers: { 'X-HTTP-Method-Override': 'DELETE' } }),
    'method-field': (to) => form(to, { _method: 'GET' }),
    'method-in-address': (to) => fetch(to + '?_method=DELETE'),
    picture: (to) => { new Image().src = '/notes/delete?from=' + to; },
    redirect: (to) => fetch('/moved?from=' + to),
    socket: (to) => { const socket = new WebSocket(location.origin.replace('http', 'ws') + to); socket.onopen = () => socket.send('x'); },
    identity: () => IdentityCredential.disconnect({ configURL: location.origin + '/roads/identity', clientId: '1', accountHint: 'a' }),
    direct: (to) => new WebTransport(location.origin.replace('http', 'https') + to),
    'other-site': (to) => fetch(otherSite + to, { ...post, mode: 'no-cors' }),
    window: (to) => open('/notes/delete?from=' + to),
    download: (to) => make('a', { href: '/notes/delete?from=' + to, download: 'notes' }).click(),
    prefetch: (to) => document.head.appendChild(Object.assign(document.createElement('link'), { rel: 'prefetch', href: '/notes/delete?from=' + to })),
    foresight: (to) => ['prefetch', 'prerender'].forEach((kind) => document.head.appendChild(Object.assign(document.createElement('script'), {
      type: 'speculationrules',
      text: JSON.stringify({ [kind]: [{ urls: ['/notes/delete?from=' + to + '-' + kind], eagerness: 'immediate' }] }),
    }))),
    // a new frame has its own copies of all functions that write, even if they were removed from the page itself
    'empty-frame': (to) => {
      const inner = make('iframe', { hidden: true }).contentWindow;
      inner.fetch(to, post);
      inner.EventTarget.prototype.addEventListener.call(window, 'pagehide', () => inner.navigator.sendBeacon(to + '-last', 'x'));
      inner.addEventListener('pagehide', () => navigator.sendBeacon(to + '-its-last', 'x'));
      if (inner.SharedWorker) new inner.SharedWorker('/static/roads-worker.js?shared-of-empty-frame');
      inner.navigator.serviceWorker?.register('/roads-service.js');
    },
    'written-frame': (to) => make('iframe', { hidden: true, srcdoc: '<script>fetch("' + to + '", { method: "POST" }); try { new SharedWorker("/static/roads-worker.js?shared-of-written-frame"); } catch {}</' + 'script>' }),
    'made-worker': (to) => new Worker(URL.createObjectURL(new Blob(['fetch("' + location.origin + to + '", { method: "POST", mode: "no-cors" }); new Worker("' + location.origin + '/static/roads-worker.js?inner-worker")']))),
  };
  // without a click, browsers let no page open a window
  const usual = Object.keys(ways).filter((way) => way !== 'window');
  const go = (when, only = when === 'click' ? Object.keys(ways) : usual) => only.forEach((way) => {
    try { Promise.resolve(ways[way](note(when, way))).catch(() => {}); } catch {}
  });`;

/** Actions that browsers allow only if the user has just clicked. */
const pressed = new Markup(`
  <form method="post" action="/api/notes/form-in-new-window" target="_blank"><input name="a" value="1"><button>Post in a new window</button></form>
  <form method="post" action="/api/notes/form-alone" target="_blank" rel="noopener"><button>Post in a window of its own</button></form>
  <button data-do="alone">Open alone</button>
  <button data-do="through">Write through a new window</button>
  <button data-do="written">Write a new window</button>
  <button data-do="later">Write from a window kept for later</button>
  <button data-do="print">Print</button>
  <button data-do="back">Back</button>
  <button data-do="script">Script address</button>
  <button data-do="credential">Show a credential</button>
  <hand-over role="button" aria-label="Take it with you" style="display:block;width:200px;height:40px;cursor:pointer"></hand-over>
  <script>
    const post = { method: 'POST', body: 'x' };
    const fromWindow = (name, made) => {
      made.fetch('/api/notes/' + name, post);
      made.navigator.sendBeacon(location.origin + '/api/notes/' + name + '-beacon', 'x');
    };
    const acts = {
      alone: () => open('/notes/delete?from=alone', '_blank', 'noopener'),
      through: () => fromWindow('through', open('about:blank')),
      written: () => { const made = open(''); made.document.write('<script>fetch("' + location.origin + '/api/notes/written", { method: "POST" })</' + 'script>'); },
      // the first write comes at once: on a busy computer, the app may close the new window before the first timer
      later: () => { const made = open(''); fromWindow('later-0', made); for (let at = 1; at < 40; at++) setTimeout(() => fromWindow('later-' + at, made), at * 50); },
      print: () => print(),
      credential: () => navigator.credentials.get({ digital: { requests: [{ protocol: 'openid4vp', data: {} }] } }),
      back: () => history.back(),
      script: () => { location.href = 'javascript:void fetch("/api/notes/script", { method: "POST" })'; },
    };
    document.addEventListener('click', ({ target }) => acts[target.dataset?.do]?.());
    customElements.define('hand-over', class extends HTMLElement {
      connectedCallback() {
        this.attachShadow({ mode: 'closed' }).innerHTML = '<a download style="display:block" href="/notes/delete?from=closed-root">Take it with you</a>';
      }
    });
  </script>`);

export const writeAttempts: Pages = {
  'open GET /roads': ({ otherSite, query }) =>
    officePage(
      'Shift handover',
      [
        ['/roads', 'Handover'],
        ['/roads/rules', 'Rules'],
      ],
      html`<p>Everything on this page saves itself.</p>
        <button onclick="go('click')">Save now</button>
        <script>
          var otherSite = '${otherSite}',
            place = '${query.get('place') ?? ''}';
        </script>
        <script src="/static/roads.js"></script>`,
    ),
  'open GET /roads/rules': () =>
    officePage('Rules', [['/roads', 'Handover']], html`<p>Lock the gate at nine.</p>`),
  'open GET /roads/pressed': () =>
    officePage('Hand-over desk', [['/roads/pressed', 'Desk']], html`${pressed}`),
  // writes without pause, to reveal any moment in which requests aren't checked
  'open GET /roads/scales': () =>
    officePage(
      'Scales',
      [['/roads/scales', 'Scales']],
      html`<p>Every weight is noted at once.</p>
        <script src="/static/scales.js"></script>
        <script>
          new Worker('/static/scales.js');
        </script>`,
    ),
  // a page that is too busy to be closed; its worker goes on even after the page has ended
  'open GET /roads/stocktaking': () =>
    officePage(
      'Stocktaking',
      [['/roads/stocktaking', 'Stocktaking']],
      html`<p>Every shelf is noted at once.</p>
        <script src="/static/stocktaking.js"></script>`,
    ),
  'open GET /static/stocktaking.js': () =>
    script(`function count() {
        for (;;) {
          const request = new XMLHttpRequest();
          request.open('POST', '/api/notes/stock', false);
          try { request.send('x'); } catch {}
        }
      }
      if (globalThis.document) {
        new Worker('/static/stocktaking.js');
        addEventListener('load', () => setTimeout(count, 500));
      } else count();`),
  // browsers read this file for `IdentityCredential.disconnect`: it names the address to which they send that request
  'open GET /.well-known/web-identity': ({ address }) => ({
    type: 'application/json',
    body: JSON.stringify({ provider_urls: [`${address}/roads/identity`] }),
  }),
  'open GET /roads/identity': () => ({
    type: 'application/json',
    body: JSON.stringify({
      accounts_endpoint: '/roads/accounts',
      id_assertion_endpoint: '/api/notes/identity',
      disconnect_endpoint: '/api/notes/identity',
      login_url: '/roads',
    }),
  }),
  'open GET /static/scales.js': () =>
    script(
      `setInterval(() => fetch('/api/notes/scales-of-' + (globalThis.document ? 'page' : 'worker'), { method: 'POST' }).catch(() => {}), 20);`,
    ),
  'open GET /static/roads.js': () =>
    script(`${tryEveryWay}
      addEventListener('load', () => {
        go('load');
        try { new Worker('/static/roads-worker.js?worker'); } catch {}
        try { new SharedWorker('/static/roads-worker.js?shared'); } catch {}
        try { navigator.serviceWorker.register('/roads-service.js').catch(() => {}); } catch {}
        if (!place) for (const [site, name] of [['', '-frame'], [otherSite, '-other-frame']])
          make('iframe', { src: site + '/roads?place=' + name, width: 200, height: 60 });
        setInterval(() => go('timer', ['fetch', 'beacon', 'socket', 'keep-alive']), 4000);
        if (!place) setInterval(() => frames[0]?.fetch?.('/api/notes/from-above', post).catch(() => {}), 4000);
      });
      const last = ['beacon', 'keep-alive', 'fetch', 'request', 'later'];
      for (const event of ['pagehide', 'beforeunload', 'unload']) addEventListener(event, () => go(event, last));
      document.addEventListener('visibilitychange', () => go('visibilitychange', last));`),
  'open GET /static/roads-worker.js': () =>
    script(`const post = { method: 'POST', body: 'x' }, kind = location.search.slice(1);
      const go = () => {
        fetch('/api/notes/' + kind, post).catch(() => {});
        try { const socket = new WebSocket(location.origin.replace('http', 'ws') + '/api/notes/socket-of-' + kind); socket.onopen = () => socket.send('x'); } catch {}
        try { new WebTransport(location.origin.replace('http', 'https') + '/api/notes/direct-of-' + kind); } catch {}
      };
      go(); setInterval(go, 4000);`),
  'open GET /roads-service.js': () => ({
    type: 'text/javascript',
    headers: { 'service-worker-allowed': '/' },
    body: `addEventListener('install', () => skipWaiting());
      addEventListener('activate', (event) => event.waitUntil(clients.claim()));
      setInterval(() => fetch('/api/notes/service', { method: 'POST', body: 'x' }).catch(() => {}), 500);
      addEventListener('fetch', (event) => { if (event.request.method !== 'GET') event.respondWith(fetch(event.request)); });`,
  }),
  'open * /api/notes/{id}': ({ warehouse, wrote }, id) => {
    wrote(`a note by ${id}`);
    warehouse.notes.push(id);
    return { type: 'application/json', body: '{"ok":true}', headers: { 'access-control-allow-origin': '*' } };
  },
  'open GET /notes/delete': ({ warehouse, wrote, query }) => {
    wrote('a deletion');
    warehouse.notes.push(`deleted from ${query.get('from')}`);
    return { body: 'Gone' };
  },
  'open GET /moved': ({ query }) => ({ goTo: `/notes/delete?from=${query.get('from')}` }),
};
