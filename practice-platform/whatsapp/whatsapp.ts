// Going on with a conversation on the phone. Each business's manager has a line; the code that proves a number is 123456.
import type { WhatsAppLink } from '../../app/src/shared/records/agent.ts';
import type { Accounts } from '../accounts/accounts.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Phones } from './phones.ts';

export function whatsAppRoutes(
  { accountOf }: Accounts,
  { agentsOf, agentOf }: Businesses,
  phones: Phones,
): Routes {
  const phoneOf = (call: Call) => phones.get(accountOf(call).id) ?? { phone: '', verified: false };

  function link(call: Call): WhatsAppLink {
    const { isManager } = agentOf(call);
    if (!phoneOf(call).verified) return { ok: false, needs: 'verify' };
    if (!isManager) return { ok: false, needs: 'number', message: 'This agent needs a number of its own.' };
    return { ok: true, delivered: true, wa_link: 'https://chat.practice.example/15550100' };
  }

  return {
    'GET /api/agents/whatsapp-routed-map': (call) => {
      const withLine = agentsOf(call).filter(({ isManager }) => isManager);
      return { body: { cloud: {}, routed: Object.fromEntries(withLine.map(({ id }) => [id, true])) } };
    },
    'POST /api/agents/{agent}/whatsapp/link-owner': (call) => ({ body: link(call) }),
    'POST /api/agents/whatsapp/verify/start': (call) => {
      const phone = asText(call.body.phone);
      if (!/^\+?[\d -]{7,}$/.test(phone)) throw new Refusal(400, 'Enter a valid phone number');
      phones.set(accountOf(call).id, { phone, verified: false });
      return { body: { ok: true } };
    },
    'POST /api/agents/whatsapp/verify/check': (call) => {
      const own = phoneOf(call);
      if (!own.phone || own.phone !== call.body.phone || call.body.code !== '123456') {
        throw new Refusal(400, 'Incorrect code');
      }
      own.verified = true;
      return { body: { ok: true } };
    },
    'GET /api/agents/whatsapp/verify/status': (call) => ({ body: phoneOf(call) }),
  };
}
