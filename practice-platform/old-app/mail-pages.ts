// Pages with passwords of mailboxes and shops, in fields, lists, hidden rows, scripts and answers. No capture may
// contain one of these passwords.
import { secretInk } from '../captures/watch.ts';
import { html, Markup } from '../server/page.ts';
import { officePage } from './look.ts';
import type { Pages } from './visit.ts';

/**
 * The secrets on the page that `mailMarkup` makes, each in another kind of field, text or script. No capture may
 * contain any of them.
 */
export const mailSecrets = {
  named: 'Br3ad & "Butter"',
  labelled: 'sourdough-4471',
  byId: 'Rye!Crumb_92',
  hebrew: 'Mühlenbrot',
  manyLines: 'kJ7vPq2LmX9cTz4WbN8s',
  column: 'poppy.seed.77',
  word: 'Zimtschnecke',
  setting: 'whisk-and-3-eggs',
  plainSetting: 'Strudel',
  defined: 'oven_key_5520',
  hidden: 'under-the-counter-6',
  attribute: 'flour+water=1886',
  field: '7be01c44fa',
  link: '91d3a07be2',
  script: "baker's-dozen-13",
  localized: 'c0ffee1d55',
  embedded: 'proof-overnight-8h',
  answered: 'pretzel:knot:64',
  paired: 'salt-crystals-204',
  drawn: 'glaze-at-dawn-0530',
  written: 'brezel#2026',
};

/** The style of the secret texts. No captured picture may show its colour. */
export const ink = `color: rgb(${secretInk.join()}); font: bold 22px sans-serif`;

/** The settings page of a mailbox and a shop. Its script loads further data from the address `answers`. */
export function mailMarkup(answers: string): Markup {
  const s = mailSecrets;
  const embedded = JSON.stringify([{ id: 'smtp_pass', type: 'text', value: s.embedded }]);
  const own = `var mailer = { smtp_host: 'mail.northwharf.example', smtp_pass: "${s.script}" };
    var shopApi = {"root":"/shop","nonce":"${s.localized}"};
    fetch('${answers}').then((answer) => answer.json()).then(({ accounts }) => {
      document.getElementById('accounts').textContent = accounts.length + ' mailboxes are read'; });`;
  return html`<form method="post" action="/mail">
      <input type="hidden" name="_wpnonce" value="${s.field}" />
      <p>
        <label>Server <input name="mailserver_url" value="mail.northwharf.example" /></label>
      </p>
      <p>
        <label>Sign-in word <input name="mailserver_pass" style="${ink}" value="${s.named}" /></label>
      </p>
      <p>
        <label>Password <input name="field_7" style="${ink}" value="${s.labelled}" /></label>
      </p>
      <p><input id="smtp_pass" style="${ink}" value="${s.byId}" /></p>
      <p>
        <label>סיסמה <input name="field_9" style="${ink}" value="${s.hebrew}" /></label>
      </p>
      <p>
        <label for="pem">Private key</label>
        <textarea id="pem" name="field_10" style="${ink}">
-----BEGIN KEY-----
${s.manyLines}
-----END KEY-----</textarea>
      </p>
      <input type="submit" value="Save changes" />
    </form>
    <table>
      <thead>
        <tr>
          <th>Account</th>
          <th>Smtp Pass</th>
          <th>Passengers</th>
        </tr>
      </thead>
      <tbody>
        <tr>
          <td>orders@northwharf.example</td>
          <td style="${ink}">${s.column}</td>
          <td>Two and a dog</td>
        </tr>
        <tr>
          <td>office@northwharf.example</td>
          <td style="${ink}">${s.word}</td>
          <td>None today</td>
        </tr>
      </tbody>
    </table>
    <table>
      <tr>
        <td>shop_name</td>
        <td style="color: rgb(0, 200, 0); font: bold 22px sans-serif">Northwharf</td>
        <td>yes</td>
      </tr>
      <tr>
        <td>shop_secret</td>
        <td style="${ink}">${s.setting}</td>
        <td>yes</td>
      </tr>
      <tr>
        <td>shop_password</td>
        <td style="${ink}">${s.plainSetting}</td>
        <td>yes</td>
      </tr>
    </table>
    <dl>
      <dt>Clé API</dt>
      <dd style="${ink}"><code>${s.defined}</code></dd>
    </dl>
    <div hidden>
      <div class="post_title">Bread of the day</div>
      <div class="post_password">${s.hidden}</div>
    </div>
    <div id="accounts" data-api-secret="${s.attribute}"></div>
    <p>Passwort: ${s.written}</p>
    <p><a href="?order=1&amp;_wpnonce=${s.link}">Password policy</a></p>
    <script type="application/json" id="settings">
      ${new Markup(embedded)}
    </script>
    <script>
      ${new Markup(own)};
    </script>`;
}

export const mailAnswer = JSON.stringify({
  accounts: [{ user: 'orders', pass: mailSecrets.answered }],
  settings: [{ name: 'imap_password', value: mailSecrets.paired }],
  rows: `<tr><td class="column-user">orders</td><td class="column-mail_pass" data-colname="Pass">${mailSecrets.drawn}</td></tr>`,
});

export const mailPages: Pages = {
  'GET /mail': () => officePage('Mail accounts', [['/mail', 'Mail']], mailMarkup('/api/mail-accounts')),
  'POST /mail': ({ wrote }) => {
    wrote('the mail accounts');
    return { goTo: '/mail' };
  },
  'GET /guests': () =>
    officePage(
      'Guests',
      [],
      html`<p>Password: <b>office</b></p>
        <a href="/office/rooms">Rooms</a>`,
    ),
  'GET /office/rooms': () => officePage('Rooms', [], html`<p>The blue one has a view.</p>`),
  /** Opening a letter marks it as read. The first one is new. */
  'GET /letters': () =>
    officePage(
      'Letters',
      [],
      html`<table>
        ${[1, 2, 3].map(
          (id) =>
            html`<tr class="${id === 1 ? 'letter unread' : 'letter'}">
              <td><a href="/letters/${String(id)}">Order ${String(id)}</a></td>
            </tr>`,
        )}
      </table>`,
    ),
  'GET /letters/{id}': ({ wrote }, id) => {
    if (id === '1') wrote('that letter 1 was read');
    // like many applications, the page ignores further clicks while another page opens
    const before = `this.value = 'busy'; location = '/letters/${Number(id) - 1}'`;
    const details = 'this.previousElementSibling.value || (this.nextElementSibling.hidden = false)';
    return officePage(
      `Order ${id}`,
      [],
      html`<button onclick="${before}">Newer</button><button onclick="${details}">Details</button>
        <p hidden>Sent by the mill</p>`,
    );
  },
  'GET /api/mail-accounts': () => ({ type: 'application/json', body: mailAnswer }),
};
