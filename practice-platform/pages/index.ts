// Sample web pages for the app to open. Each does one thing that pages can do, such as asking for the camera. Each has
// an address on both of the platform's sites.
import { setTimeout as pause } from 'node:timers/promises';
import { teamOrigin } from '../../app/src/shared/own-origin.ts';
import type { Accounts } from '../accounts/accounts.ts';
import { practiceDocument } from '../documents/index.ts';
import { html, page } from '../server/page.ts';
import { Refusal, type Call, type Reply, type Routes } from '../server/routes.ts';

export const pagePath = (name: string) => `/practice/pages/${name}`;

/** The same server under its other host name. */
export const otherSiteOf = (address: string) =>
  address.includes('//localhost')
    ? address.replace('//localhost', '//127.0.0.1')
    : address.replace('//127.0.0.1', '//localhost');

/** Asks the browser for `name`, and shows the result in the line `#name`. */
const asking = (name: string, how: string) => `<p id="${name}"></p><script>
  (${how}).then((got) => got, (refusal) => refusal.name ?? refusal.message)
    .then((got) => (document.getElementById('${name}').textContent = '${name}: ' + got));
</script>`;

const device = (name: string, kind: string) =>
  asking(name, `navigator.mediaDevices.getUserMedia({ ${kind}: true }).then(() => 'granted')`);
const devices = device('camera', 'video') + device('microphone', 'audio');

const raw = (body: string): Reply => ({
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: `<!doctype html><link rel="icon" href="data:,">${body}`,
});

const download = (name: string, body: Uint8Array): Reply => ({
  headers: {
    'content-type': 'application/octet-stream',
    'content-disposition': `attachment; filename="${name}"`,
  },
  body,
});

/** An avatar's public page: it asks for the camera and the microphone, and contains links to other pages. */
export const avatarPage = ({ headers }: Call, content = '') =>
  raw(`<title>Avatar</title><meta name="viewport" content="width=device-width">
    <style>:root { color-scheme: dark; font: 16px/1.5 system-ui; } body { max-width: 720px; margin: 32px auto; padding: 0 24px; }</style>
    ${content}${devices}
    <a href="${pagePath('devices')}">Another page</a> <a href="https://mill.example/" target="_blank">The mill</a>
    <iframe allow="camera; microphone" src="${otherSiteOf(`//${headers.host}`) + pagePath('devices')}"></iframe>`);

export function pageRoutes({ accountOf, nameOf }: Accounts): Routes {
  const elsewhere = ({ headers }: Call, name: string) =>
    otherSiteOf(`http://${headers.host}`) + pagePath(name);

  function greeting(call: Call) {
    try {
      return `Hello, ${nameOf(accountOf(call))}`;
    } catch {
      return 'Hello, visitor';
    }
  }

  const hello = (call: Call, title = 'Welcome') =>
    page(
      title,
      html`<p id="greeting">${greeting(call)}</p>
        <div id="qve2-cookie-consent">This site uses cookies.</div>
        <ul>
          <li><a href="${pagePath('second')}">The second page</a></li>
          <li><a href="${elsewhere(call, 'hello')}">The other site</a></li>
          <li><a href="${pagePath('second')}" target="_blank">The second page in a new tab</a></li>
          <li><a href="${elsewhere(call, 'second')}" target="_blank">The other site in a new tab</a></li>
          <li><a href="${pagePath('download')}">The report</a></li>
          <li><a href="mailto:dana@practice.example">Write to us</a></li>
        </ul>
        <form method="post" action="${elsewhere(call, 'hello')}">
          <input name="words" aria-label="Words" /><button>Send to the other site</button>
          <button type="button" onclick="window.open('second')">Open a window</button>
        </form>`,
    );

  const pages: Record<string, (call: Call) => Reply | Promise<Reply>> = {
    hello,
    second: (call) => hello(call, 'The second page'),
    'no-framing'(call) {
      const { headers, body } = hello(call, 'Never in a frame');
      const forbidding = { 'x-frame-options': 'DENY', 'content-security-policy': "frame-ancestors 'none'" };
      return { headers: { ...headers, ...forbidding }, body };
    },
    late: ({ query }) =>
      raw(`<title>Late</title><body style="background: rgb(255, 248, 230)">
        <script>setTimeout(() => document.body.append('Here at last'), ${Number(query.get('ms')) || 5000})</script>`),
    white: () => raw('<title>White</title><body>'),
    prying: () =>
      raw(`<title>Prying</title><h1>Prying</h1>${devices}
        ${asking('position', `new Promise((got, refused) => navigator.geolocation.getCurrentPosition(() => got('granted'), refused))`)}
        ${asking('notices', 'Notification.requestPermission()')}
        ${asking('canvas', `fetch('${teamOrigin}/api/agents/operations', { mode: 'no-cors', credentials: 'include' }).then(() => 'asked')`)}`),
    download: () => download('Weekly report.docx', practiceDocument('Weekly report.docx')),
    program: () => download('setup.exe', Buffer.from('MZ')),
    away: (call) => ({ status: 302, headers: { location: elsewhere(call, 'hello') } }),
    endless: (call) => ({ status: 302, headers: { location: elsewhere(call, 'endless') } }),
    missing: () => ({
      ...page('No such page', html`<p>Nothing is here, and nothing ever was.</p>`),
      status: 404,
    }),
    busy: () => ({
      ...page('Too busy', html`<p>The site has too much to do. Try again later.</p>`),
      status: 503,
    }),
    slow: (call) => pause(31_000, undefined, { ref: false }).then(() => hello(call, 'Slow')),
    'no-app-yet': () =>
      raw(
        '<title>New app</title><p style="animation: esOrbit 2s infinite">This app has no page yet; it is still being built.',
      ),
    growing: () =>
      raw(`<title>Growing</title><p>This page is written while you watch, word by word.
        <script>setInterval(() => document.body.append(' more'), 100)</script>`),
    devices: () => raw(`<title>Devices</title>${devices}`),
  };

  const signedIn = (title: string) => (call: Call) => (accountOf(call), hello(call, title));

  return {
    '* /practice/pages/{name}': (call) => {
      const { name = '' } = call.ids;
      const answer = Object.hasOwn(pages, name) && pages[name];
      if (!answer) throw new Refusal(404, 'No such page');
      return answer(call);
    },
    'GET /apps/{app}/editor': signedIn('App editor'),
    'GET /credit-usage': signedIn('Credit usage'),
  };
}
