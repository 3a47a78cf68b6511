// A tall page with secrets in all the places where applications leave them. Each secret begins with "planted-".
import { html, Markup } from '../server/page.ts';
import { officePage, script } from './look.ts';
import type { Pages } from './visit.ts';

const lines = Array.from(
  { length: 70 },
  (_, at) => `${String(at + 1)}. ${at % 2 ? 'Flour, 25 kg' : 'Sea salt'}`,
);

const own = `const password = 'planted-script-password';
const headers = { Authorization: 'Bearer planted-bearer', 'X-CSRF-Token': 'planted-header-token' };
fetch('/api/day-book?csrfToken=planted-session', { headers }).then((answer) => answer.json()).then(({ balance }) => {
  document.getElementById('balance').textContent = balance; });
fetch('/api/delivery-notes', { method: 'POST', headers, body: JSON.stringify({ password, accessToken: 'planted-sent-token' }) }).catch(() => {});
fetch('/api/delivery-notes', { method: 'POST', headers, body: new URLSearchParams({ password, csrf_token: 'planted-form-field' }) }).catch(() => {});
//# sourceMappingURL=day-book.js.map`;

const inline = `window.appConfig = { branch: 'Haifa', apiToken: 'planted-state-token' };
const refreshToken = "planted-inline-token";`;

export const dayBookPages: Pages = {
  'GET /day-book': () => {
    const page = officePage(
      'Day book',
      [['/day-book', 'Day book']],
      html`${new Markup(`<meta name="csrf-token" content="planted-meta-token"><script>${inline}</script>`)}
        <p>Balance: <b id="balance"></b> <a href="/day-book?token=planted-link-token">Share</a></p>
        <form method="post" action="/notes" data-csrf-token="planted-data-token">
          <input type="hidden" name="authenticity_token" value="planted-hidden-token" />
          <p>
            <label>Printer <input name="printer" value="Quay 7" /></label>
          </p>
          <p hidden>
            <label>Its password <input name="pin" type="password" value="a> planted-field-password" /></label>
          </p>
        </form>
        <div data-page="${JSON.stringify({ csrfToken: 'planted-page-token', branch: 'Haifa' })}"></div>
        <iframe src="/day-book/till" title="Till" width="400" height="60"></iframe>
        ${lines.map((line) => html`<p class="card">${line}, brought to the quay and signed for</p>`)}
        <p>This is the last line of the day book.</p>
        <script src="/static/day-book.js?csrf_token=planted-address-token"></script>`,
    );
    return { ...page, headers: { 'set-cookie': 'till=planted-cookie; Path=/' } };
  },
  'GET /day-book/till': () => ({
    body: `<!doctype html><title>Till</title><p>Till 2 is open</p><input type="hidden" name="token" value="planted-frame-token"><script>window.session = { secret: 'planted-frame-secret' }</script>`,
  }),
  'GET /static/day-book.js': () => script(own),
  'GET /static/day-book.js.map': () => ({
    type: 'application/json',
    body: JSON.stringify({ version: 3, sources: ['day-book.ts'], sourcesContent: [own] }),
  }),
  'GET /api/day-book': () => ({
    type: 'application/json',
    headers: { 'set-cookie': 'till=planted-later-cookie; Path=/' },
    body: JSON.stringify({
      balance: '€ 812.40',
      accessToken: 'planted-answer-token',
      user: { password: 'planted-answer' },
    }),
  }),
};
