// The page on which the owner approves or refuses the code that the app shows.
import { html, onPress, page } from '../server/page.ts';
import { Refusal, type Routes } from '../server/routes.ts';
import { practiceAccounts, type Accounts } from './accounts.ts';

export function approvalPage(address: string, accounts: Accounts): Routes {
  return {
    'GET /connect': ({ query }) => {
      const code = query.get('code') ?? '';
      const content = accounts.waitingCodes().includes(code) ? question(code) : codeForm(code);
      return page('Sign in to the app', content);
    },
    'POST /connect': onPress(({ code = '', account }) => {
      if (account) accounts.approveCode(code, account);
      else accounts.refuseCode(code);
      return `/connect?code=${encodeURIComponent(code)}`;
    }),
    // All practice owners have an account already, so signing up leads straight to the approval.
    'GET /register': ({ query }) => {
      const next = new URL(query.get('next') ?? '/connect', address);
      if (next.origin !== address) throw new Refusal(400, 'The next page belongs to another site');
      return { status: 303, headers: { location: next.href } };
    },
  };
}

const question = (code: string) => html`
  <p>An app shows the code <strong>${code}</strong> and asks to be signed in.</p>
  <form method="post">
    <input type="hidden" name="code" value="${code}" />
    ${practiceAccounts.map(
      ({ email, name }) => html`<button name="account" value="${email}">Approve as ${name}</button>`,
    )}
    <button name="account" value="">Refuse</button>
  </form>
`;

const codeForm = (code: string) => html`
  <p>
    ${code ? `Nothing waits for the code ${code} any more. You can go back to the app.` : 'Which code does the app show?'}
  </p>
  <form>
    <label>Code <input name="code" required /></label>
    <button>Continue</button>
  </form>
`;
