// The WhatsApp numbers that agents write from, grouped by WhatsApp Business account. Other parts of the practice
// platform get them by `shared(openWhatsAppNumbers)`.
import type { Accounts } from '../accounts/accounts.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';

const bakeryNumbers = () => [
  {
    phone_number_id: 'number-orders',
    display_phone: '+1 555 0100',
    waba_id: '104500210',
    account_alias: 'Bakery',
    account_description: 'Orders and questions from customers.',
    verified_name: 'Olive Street Bakery',
    can_send: true,
    requires_owner_action: false,
    health: null as object | null,
    agent_id: 'agent-maya',
  },
  {
    phone_number_id: 'number-service',
    display_phone: '+1 555 0117',
    waba_id: '104500210',
    account_alias: 'Bakery',
    account_description: 'Orders and questions from customers.',
    verified_name: 'Olive Street Bakery',
    can_send: false,
    requires_owner_action: true,
    health: {
      title: 'יש לאמת את פרטי העסק',
      message: 'Meta ביקשה מסמך שמאשר את כתובת העסק.\nעד לאימות אי אפשר לשלוח הודעות מהמספר הזה.',
      language: 'he',
      provider_action_url: 'https://business.meta.practice.example/verification',
    },
    agent_id: 'agent-noa',
  },
  {
    phone_number_id: 'number-catering',
    display_phone: '+1 555 0142',
    waba_id: '208811934',
    account_alias: '',
    account_description: '',
    verified_name: '',
    can_send: true,
    requires_owner_action: false,
    health: null,
    agent_id: '',
  },
];

type WhatsAppNumber = ReturnType<typeof bakeryNumbers>[number];

export function openWhatsAppNumbers() {
  const lists = new Map([['owner-dana', bakeryNumbers()]]);
  const numbersOf = (owner: string) => lists.get(owner) ?? [];

  /** Adds a number, in a new WhatsApp Business account. */
  function connect(owner: string) {
    const own = numbersOf(owner);
    const at = own.length + 1;
    const number: WhatsAppNumber = {
      phone_number_id: `number-${at}`,
      display_phone: `+1 555 02${String(at).padStart(2, '0')}`,
      waba_id: `3099${String(at).padStart(5, '0')}`,
      account_alias: '',
      account_description: '',
      verified_name: 'Olive Street Deliveries',
      can_send: true,
      requires_owner_action: false,
      health: null,
      agent_id: '',
    };
    lists.set(owner, [...own, number]);
  }

  return { numbersOf, connect };
}

export function whatsAppNumberRoutes(
  { accountOf }: Accounts,
  { numbersOf }: ReturnType<typeof openWhatsAppNumbers>,
): Routes {
  const ownNumbers = (call: Call) => numbersOf(accountOf(call).id);

  function change(call: Call, changes: Partial<WhatsAppNumber>) {
    const own = ownNumbers(call).filter(({ waba_id }) => waba_id === call.ids.account);
    if (!own.length) throw new Refusal(404, 'WhatsApp account not found');
    for (const number of own) Object.assign(number, changes);
    return { body: { numbers: ownNumbers(call) } };
  }

  const accounts = '/api/waba-onboarding/accounts';
  return {
    [`GET ${accounts}`]: (call) => ({ body: { numbers: ownNumbers(call) } }),
    [`PATCH ${accounts}/{account}/profile`]: (call) =>
      change(call, {
        account_alias: asText(call.body.alias),
        account_description: asText(call.body.description),
      }),
    [`POST ${accounts}/{account}/refresh-names`]: (call) =>
      change(call, { verified_name: 'Olive Street Catering' }),
  };
}
