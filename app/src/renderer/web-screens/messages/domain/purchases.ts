// Domains that are bought through the platform: orders, prices, and the registrant's details.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Request } from '../request.ts';

export interface DomainOrder {
  id: string;
  domain: string;
  status: string;
}

const IN_PROGRESS = ['paid', 'provisioning', 'connecting', 'checkout_creating', 'checkout_created'];
export const isInProgress = ({ status }: DomainOrder) => IN_PROGRESS.includes(status);
/** Whether the domain can be set up for email. */
export const isUsable = ({ status }: DomainOrder) => status === 'active' || status === 'connecting';

export const orderStatuses = (say: Speech['say']): Record<string, string> => ({
  active: say('Domain active'),
  connecting: say('Registered; awaiting DNS activation'),
  paid: say('Payment received; registration pending'),
  provisioning: say('Setting up'),
  pending_payment: say('Awaiting payment'),
  checkout_created: say('Checkout created; payment not confirmed'),
  checkout_creating: say('Preparing checkout'),
  checkout_failed: say('Checkout failed'),
  provision_failed: say('Domain setup needs attention'),
  provision_review: say('Registration under review; do not repurchase'),
  refund_pending: say('Refund pending'),
  refunded: say('Refunded'),
  refund_review: say('Refund under review'),
});

export type DomainQuote = ReturnType<typeof readQuote>;

function readQuote(value: unknown) {
  const { domain, available, amount_cents, currency, quote_token } = asRecord(value);
  return {
    domain: asText(domain),
    available: available === true,
    amount: asNumber(amount_cents) / 100,
    currency: asText(currency) || 'USD',
    quote_token,
  };
}

export const REGISTRANT = [
  ...(['first_name', 'last_name', 'phone_country_code', 'phone_number', 'street', 'street_number'] as const),
  ...(['city', 'state', 'postal_code', 'country'] as const),
] as const;

export type DomainRegistrant = Record<(typeof REGISTRANT)[number] | 'email' | 'phone_area_code', string>;

function registrantOf(user: unknown): DomainRegistrant {
  const { full_name, email } = asRecord(user);
  const [first_name = '', ...others] = asText(full_name).trim().split(/\s+/);
  return {
    ...{ first_name, last_name: others.join(' '), email: asText(email) },
    ...{ phone_country_code: '+972', phone_area_code: '', phone_number: '', street: '', street_number: '' },
    ...{ city: '', state: '', postal_code: '', country: 'IL' },
  };
}

/** Checks the address of the payment page, which must be on `host` and use https. Throws for any other address. */
export function checkedCheckout(address: string, host: string): string {
  const { protocol, hostname, port, username, href } = new URL(address);
  if (protocol !== 'https:' || hostname !== host || port || username)
    throw new Error('Invalid checkout destination');
  return href;
}

export function domainPurchases(request: Request) {
  const orders = async (): Promise<DomainOrder[]> =>
    asList(asRecord(await request(route`/api/domain-purchases`)).domains).map((one) => ({
      id: asText(asRecord(one).id),
      domain: asText(asRecord(one).domain),
      status: asText(asRecord(one).status),
    }));
  return {
    orders,
    async open() {
      const [status, all, me] = await Promise.all([
        request(route`/api/domain-purchases/status`),
        orders(),
        request(route`/api/auth/me`),
      ]);
      const { registrar_configured, stripe_configured, managed_dns_configured } = asRecord(status);
      return {
        isReady: [registrar_configured, stripe_configured, managed_dns_configured].every(
          (one) => one === true,
        ),
        orders: all,
        registrant: registrantOf(asRecord(me).user ?? me),
      };
    },
    search: async (domain: string) =>
      readQuote(await request(route`/api/domain-purchases/search`, { method: 'ASK', body: { domain } })),
    /** Returns the address of the payment page, or the new price if it has changed. */
    async checkout({ domain, quote_token }: DomainQuote, registrant: DomainRegistrant, lang: string) {
      const body = {
        ...{ purpose: 'email', domain, quote_token, registrant, registrant_consent: true },
        return_path: `/audiences/settings?section=email&email_lang=${encodeURIComponent(lang)}`,
      };
      try {
        const answer = await request(route`/api/domain-purchases/checkout`, { method: 'ASK', body });
        return { address: asText(asRecord(answer).checkout_url) };
      } catch (failure) {
        const { code, offer } = asRecord(Object(failure).detail);
        if (code !== 'quote_changed') throw failure;
        return { offer: readQuote(offer) };
      }
    },
  };
}

export type DomainPurchases = ReturnType<typeof domainPurchases>;
