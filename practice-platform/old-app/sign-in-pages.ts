// Signing in to the old application: with password and code, or with an account at a partner company, whose site is
// played by the application's second site.
import { html, Markup } from '../server/page.ts';
import type { Pages } from './visit.ts';
import { officePage, sheet } from './look.ts';

export const practiceClerk = { name: 'dana', password: 'wharf-2019', code: '481516' };

const field = (body: string, name: string) => new URLSearchParams(body).get(name) ?? '';

export const signInPages: Pages = {
  'open GET /static/office.css': () => sheet,
  'open GET /sign-in': ({ otherSite, query }) =>
    officePage(
      'Sign in',
      [],
      html`
        ${query.has('wrong') ? html`<p role="alert">That isn’t right. Try again.</p>` : ''}
        <form method="post" action="/sign-in">
          <p>
            <label>User <input name="user" autocomplete="username" /></label>
          </p>
          <p>
            <label>Password <input name="password" type="password" /></label>
          </p>
          <button>Sign in</button>
        </form>
        <p><a href="${otherSite}/partner/sign-in">Sign in with your partner account</a></p>
      `,
    ),
  'open POST /sign-in': ({ body, wrote }) => {
    wrote('a sign-in');
    const isRight =
      field(body, 'user') === practiceClerk.name && field(body, 'password') === practiceClerk.password;
    return { goTo: isRight ? '/confirm' : '/sign-in?wrong' };
  },
  'open GET /confirm': () =>
    officePage(
      'Security verification',
      [],
      html`
        <p>Enter the verification code that we sent to your phone.</p>
        <form method="post" action="/confirm">
          <label>Code <input name="otp" inputmode="numeric" /></label>
          <button>Continue</button>
        </form>
      `,
    ),
  'open POST /confirm': ({ body, signIn, wrote }) => {
    wrote('a sign-in');
    if (field(body, 'otp') !== practiceClerk.code) return { goTo: '/confirm' };
    return { goTo: '/', headers: { 'set-cookie': signIn() } };
  },
  'open GET /partner/sign-in': () =>
    officePage(
      'Partner account',
      [],
      html`<p>Northwharf wants to know who you are.</p>
        <p><a href="/partner/continue">Continue as Dana</a></p>`,
    ),
  'open GET /partner/continue': ({ address }) => ({ goTo: `${address}/returned?code=from-partner&state=1` }),
  // a shortcut for captures: "?then=/orders" leads directly to that page
  'open GET /returned': ({ signIn, query }) => ({
    goTo: `/${(query.get('then') ?? '').replace(/^\/+/, '')}`,
    headers: { 'set-cookie': signIn() },
  }),
  'open GET /sign-out': ({ wrote }) => {
    wrote('a sign-out');
    return { goTo: '/sign-in', headers: { 'set-cookie': 'wholesale=; Path=/; Max-Age=0' } };
  },
  'open GET /other/frame': () => ({
    body: new Markup('<!doctype html><title>Weather</title><p>Harbour weather: 14 °C, light wind</p>').text,
  }),
};
