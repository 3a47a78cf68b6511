// The address from which each app sends mail: a Google account connected in the browser, or a domain.
import { practiceAccounts } from '../accounts/accounts.ts';
import { openAppStore } from '../apps/app-store.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress, page } from '../server/page.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { recipientRoutes } from './recipients.ts';
import { ACCOUNT_SENDER, noGmail, openSenders, type Domain, type Sender } from './senders.ts';

const recordsOf = ({ domain }: Domain) => [
  { type: 'TXT', name: `_verify.${domain}`, value: `practice-verification=${domain.length * 7919}` },
  { type: 'CNAME', name: `mail1._domainkey.${domain}`, value: 'mail1.dkim.practice.example' },
  { type: 'CNAME', name: `mail2._domainkey.${domain}`, value: 'mail2.dkim.practice.example' },
  { type: 'MX', name: `bounce.${domain}`, value: '10 feedback.practice.example' },
];

export function open(ground: Ground) {
  const { accounts, businesses, errands, shared } = ground;
  const { appsOf, allApps } = shared(openAppStore);
  const { routes: ofRecipients, outbox } = recipientRoutes(ground);
  const { senderWith, ofAccount, all } = shared(openSenders);

  function senderOf(call: Call, appId = call.ids.app ?? ''): Sender {
    const { id } = accounts.accountOf(call);
    if (appId === ACCOUNT_SENDER) return ofAccount(id);
    const own = businesses.ownBusinesses(call).flatMap((business) => appsOf(id, business.id));
    if (!own.some((app) => app.id === appId && app.owner_id === id)) throw new Refusal(404, 'App not found');
    return senderWith(appId);
  }

  const described = ({ domains, ...sender }: Sender) => ({
    ...sender,
    ses_runtime_enabled: true,
    ready: domains.some((domain) => domain.verified_for_sending),
    domains: domains.map((domain) => ({
      domain: domain.domain,
      verified_for_sending: domain.verified_for_sending,
      dns_records: recordsOf(domain),
    })),
    tenant: { daily_limit: 500, max_send_rate: 2 },
  });

  function draft({ body }: Call, accepted: boolean) {
    const { delivery_mode, profile, consents } = body;
    return {
      delivery_mode: asText(delivery_mode),
      profile,
      consents,
      accepted,
      status: accepted ? 'active' : 'draft',
    };
  }

  function domainOf(call: Call) {
    const found = senderOf(call).domains.find(({ domain }) => domain === call.ids.domain);
    if (!found) throw new Refusal(404, 'Domain not found');
    return found;
  }

  /** Connects an app's Google account, as if the owner had given consent on Google's page. */
  function connectGoogle(appId: string) {
    const app = allApps().find(({ id }) => id === appId);
    const owner = practiceAccounts.find(({ id }) => id === app?.owner_id);
    if (!owner) throw new Refusal(404, 'App not found');
    errands.begin({
      place: 'consent',
      what: 'Google',
      finish(email = owner.email) {
        senderWith(appId).gmail = { connected: true, email, name: owner.name, needs_reconnect: false };
      },
    });
  }

  const base = '/api/apps/{app}/email-provider';
  const routes: Routes = {
    ...ofRecipients,
    [`GET ${base}`]: (call) => ({ body: described(senderOf(call)) }),
    [`PUT ${base}/onboarding`]: (call) => {
      const sender = senderOf(call);
      sender.onboarding = draft(call, false);
      return { body: { onboarding: sender.onboarding } };
    },
    [`POST ${base}/onboarding/complete`]: (call) => {
      const sender = senderOf(call);
      sender.onboarding = draft(call, true);
      const domain = asText(Object(call.body.profile).domain);
      if (domain && !sender.domains.some((one) => one.domain === domain)) {
        const added: Domain = { domain, hasRecords: false, verified_for_sending: false };
        sender.domains.push(added);
        errands.begin({
          place: 'domain-records',
          what: domain,
          finish: () => void (added.hasRecords = true),
        });
      }
      return { body: { ok: true } };
    },
    [`POST ${base}/gmail/activate`]: (call) => {
      const sender = senderOf(call);
      if (!sender.gmail.connected) throw new Refusal(409, 'Connect a Google account first');
      const { sender_name, sender_email, accept_responsible_sending } = call.body;
      if (!accept_responsible_sending) throw new Refusal(400, 'Accept the terms of sending first');
      sender.onboarding = {
        delivery_mode: 'gmail_oauth',
        profile: { sender_name, sender_email },
        consents: {},
        accepted: true,
        status: 'active',
      };
      return { body: { ok: true } };
    },
    [`POST ${base}/ses/enabled`]: (call) => {
      const sender = senderOf(call);
      const enabled = call.body.enabled === true;
      if (enabled && !sender.domains.some((domain) => domain.verified_for_sending))
        throw new Refusal(409, 'Verify the domain first, then turn sending on.');
      sender.sending_enabled = enabled;
      return { body: { ok: true } };
    },
    [`POST ${base}/ses/domains/{domain}/refresh`]: (call) => {
      const domain = domainOf(call);
      domain.verified_for_sending ||= domain.hasRecords;
      return { body: { ok: true } };
    },
    [`POST ${base}/ses/domains/{domain}/managed-dns`]: (call) => {
      domainOf(call).verified_for_sending = true;
      return { body: { ok: true } };
    },
    'GET /api/integrations-config/gmail/oauth/url': (call) => {
      const sender = senderOf(call, String(call.headers['x-app-id']));
      const expected = call.query.get('expected_email') ?? '';
      const url = errands.begin({
        place: 'consent',
        what: 'Google',
        finish(email = expected) {
          sender.gmail = { connected: true, email, name: '', needs_reconnect: false };
        },
      });
      return { body: { url } };
    },
    'POST /api/integrations-config/gmail/disconnect': (call) => {
      senderOf(call, String(call.headers['x-app-id'])).gmail = noGmail;
      return { body: { ok: true } };
    },
    'GET /profile': ({ query }) => {
      const appId = query.get('app_id');
      if (appId) connectGoogle(appId);
      return page(
        'Email sending',
        html`<p>Google is asking for your consent. You can go back to the app in a moment.</p>`,
      );
    },
    'POST /control/withdraw-gmail': onPress(() => withdrawGmail()),
    'POST /control/suspend-senders': onPress(() => suspendSenders()),
  };

  function withdrawGmail() {
    for (const sender of all())
      if (sender.gmail.connected) sender.gmail = { ...sender.gmail, needs_reconnect: true };
  }
  function suspendSenders() {
    for (const { onboarding } of all()) if (onboarding) onboarding.status = 'SUSPENDED';
  }

  const section = () => html`
    <h2>Email</h2>
    <form method="post">
      <button formaction="/control/withdraw-gmail">Withdraw every Gmail consent</button>
      <button formaction="/control/suspend-senders">Suspend every sender</button>
    </form>
    <table>
      ${outbox.mails.map(
        ({ to, text, at }) =>
          html`<tr>
            <td>${at}</td>
            <td>${to}</td>
            <td>${text}</td>
          </tr>`,
      )}
    </table>
    ${outbox.mails.length ? '' : html`<p>No mail has left yet.</p>`}
  `;
  return {
    routes,
    controls: { mails: () => outbox.mails },
    section,
  } satisfies Area;
}
