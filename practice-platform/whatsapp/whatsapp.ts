// Continuing conversations on WhatsApp. Each business's manager has a phone line; other agents get one once the owner
// has verified a second number. The code for that is 123456, and a number's last two digits decide what happens.
import type { WhatsAppLink } from '../../app/src/shared/records/agent.ts';
import type { Accounts } from '../accounts/accounts.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Phones } from './phones.ts';

type Played = Omit<WhatsAppLink, 'needs'> & Record<string, unknown>;

const line = '+1 555 0100';

/** The answer to an attempt to continue on WhatsApp, by the last two digits of the owner's number. */
const endings: Record<string, (phone: string, moves: boolean) => Played | undefined> = {
  99: (phone, moves) =>
    moves ? undefined : { ok: false, needs: 'other_account', phone, can_move: true, move_needs_code: false },
  98: (phone) => ({ ok: false, needs: 'other_account', phone, can_move: false }),
  97: () => ({ ok: true, linked: false, number: line }),
  96: () => ({ ok: true, delivered: false, number: line }),
  95: () => ({ ok: false, message: 'All lines are taken today.' }),
};

export function whatsAppRoutes(
  { accountOf }: Accounts,
  { agentsOf, agentOf }: Businesses,
  phones: Phones,
): Routes {
  const phoneOf = (call: Call) => phones.get(accountOf(call).id) ?? { phone: '', verified: false };

  function link(call: Call): Played {
    const { isManager } = agentOf(call);
    const { phone, verified, proven = 0 } = phoneOf(call);
    if (!verified) return { ok: false, needs: 'verify' };
    const played = endings[phone.slice(-2)]?.(phone, call.body.move_line === true);
    if (played) return played;
    if (!isManager && proven < 2 && call.body.move_line !== true)
      return { ok: false, needs: 'number', message: 'This agent needs a number of its own.' };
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
      phones.set(accountOf(call).id, { ...phoneOf(call), phone, verified: false });
      return { body: { ok: true } };
    },
    'POST /api/agents/whatsapp/verify/check': (call) => {
      const own = phoneOf(call);
      if (!own.phone || own.phone !== call.body.phone || call.body.code !== '123456') {
        throw new Refusal(400, 'Incorrect code');
      }
      Object.assign(own, { verified: true, proven: (own.proven ?? 0) + 1 });
      return { body: { ok: true } };
    },
    'GET /api/agents/whatsapp/verify/status': (call) => {
      const { phone, verified } = phoneOf(call);
      return { body: { phone: verified ? phone.replace(/\D/g, '') : '', verified } };
    },
  };
}
