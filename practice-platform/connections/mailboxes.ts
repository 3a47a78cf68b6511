// Mailboxes that agents read, connected with an app password. `connections.ts` has the sign-in at Google.
import { asText, Refusal, type Routes } from '../server/routes.ts';
import { isWrong, type Connections } from './connections.ts';
import type { Accounts } from '../accounts/accounts.ts';

export const mailboxRoutes = ({ accountOf }: Accounts, { store }: Connections): Routes => ({
  'GET /api/connections/imap/mailboxes': (call) => ({
    body: {
      mailboxes: store
        .savedOf(call)
        .flatMap(({ instance: { id, label }, mailbox }) => (mailbox ? { id, label, ...mailbox } : [])),
    },
  }),
  'POST /api/connections/imap/connect': (call) => {
    const [email, password, host] = ['email', 'app_password', 'host'].map((name) => asText(call.body[name]));
    if (!email || !password) throw new Refusal(422, 'An address and an app password are required.');
    if (isWrong(password))
      throw new Refusal(
        400,
        'The mail server refused this password. Create a new app password and try again.',
      );
    if (isWrong(host)) throw new Refusal(400, 'No mail server answered at this address.');
    const provider_preset = asText(call.body.provider_preset);
    const mailbox = { email, provider_preset, host, port: Number(call.body.port) || undefined };
    const instance = store.save(accountOf(call).id, 'imap', asText(call.body.label) || email, { mailbox });
    return { body: { instance: { ...instance, email }, folders: 12 } };
  },
});
