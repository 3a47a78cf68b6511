// Pages of the platform's site that the live team's page links to.
import type { Accounts } from '../accounts/accounts.ts';
import type { Connections } from '../connections/connections.ts';
import { html, page } from '../server/page.ts';
import { asText, type Routes } from '../server/routes.ts';

export function sitePages({ accountOf }: Accounts, { addAccount, providerCalled }: Connections): Routes {
  const simple =
    (title: string, text: string): Routes[string] =>
    (call) => {
      const { email } = accountOf(call);
      return page(
        title,
        html`<p>${text}</p>
          <p>Signed in as ${email}</p>`,
      );
    };
  return {
    'GET /agents': simple(
      'Agents',
      'Here the platform shows its agents, their approvals and their connections.',
    ),
    'GET /upgrade': simple('Add credits', 'Here the owner buys credits.'),
    'GET /connections': (call) => {
      accountOf(call);
      const provider = call.query.get('connect') ?? '';
      return page(
        'Connect an account',
        html`<form method="post" action="/connections">
          <input type="hidden" name="provider" value="${provider}" />
          <label>Account <input name="account" value="studio@practice.example" /></label>
          <button>Connect ${provider}</button>
        </form>`,
      );
    },
    'POST /connections': (call) => {
      accountOf(call);
      addAccount(providerCalled(asText(call.body.provider)), asText(call.body.account));
      return page('Connected', html`<p>You can close this window.</p>`);
    },
  };
}
