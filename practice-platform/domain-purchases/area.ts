// Domains that an owner buys for mail: a price, a payment in the browser, and a registration that completes by itself.
import { randomUUID } from 'node:crypto';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, type Routes } from '../server/routes.ts';

const PAID_FOR = 3000;
const CONNECTING_FOR = 8000;

interface Order {
  id: string;
  owner: string;
  domain: string;
  status: string;
  /** When the owner paid, in milliseconds since 1970. */
  paid?: number;
}

export function open({ accounts, errands }: Ground) {
  let orders: Order[] = [];
  let cents = 1290;
  let isForeign = false;

  const statusOf = ({ status, paid }: Order) => {
    if (!paid) return status;
    const age = Date.now() - paid;
    return age < PAID_FOR ? 'paid' : age < CONNECTING_FOR ? 'connecting' : 'active';
  };
  const quoteFor = (domain: string) => ({
    domain,
    available: !/^(bakery|google|shop)\./.test(domain),
    amount_cents: cents,
    currency: 'USD',
    quote_token: `quote-${cents}`,
  });

  const routes: Routes = {
    'GET /api/domain-purchases/status': () => ({
      body: { registrar_configured: true, stripe_configured: true, managed_dns_configured: true },
    }),
    'GET /api/domain-purchases': (call) => {
      const { id: own } = accounts.accountOf(call);
      return {
        body: {
          domains: orders
            .filter(({ owner }) => owner === own)
            .map((order) => ({ id: order.id, domain: order.domain, status: statusOf(order) })),
        },
      };
    },
    'POST /api/domain-purchases/search': ({ body }) => {
      const domain = asText(body.domain).toLowerCase();
      if (!/^[a-z0-9-]+(\.[a-z0-9-]+)+$/.test(domain)) throw new Refusal(422, 'This is no domain');
      return { body: quoteFor(domain) };
    },
    'POST /api/domain-purchases/checkout': (call) => {
      const { domain, quote_token, registrant, registrant_consent } = call.body;
      if (registrant_consent !== true) throw new Refusal(422, 'Consent is required');
      if (!Object(registrant).phone_number) throw new Refusal(422, 'A phone number is required');
      const offer = quoteFor(asText(domain));
      if (quote_token !== offer.quote_token) throw new Refusal(409, { code: 'quote_changed', offer });
      if (isForeign) {
        isForeign = false;
        return { body: { checkout_url: 'https://checkout.practice.example.evil.example/pay' } };
      }
      const order: Order = {
        ...{ id: `order-${randomUUID().slice(0, 8)}`, owner: accounts.accountOf(call).id },
        ...{ domain: offer.domain, status: 'checkout_created' },
      };
      orders = [order, ...orders];
      const checkout_url = errands.begin({
        place: 'checkout',
        what: offer.domain,
        finish: () => void (order.paid = Date.now()),
        refuse: () => void (order.status = 'checkout_failed'),
      });
      return { body: { checkout_url } };
    },
    'POST /control/domains': onPress(({ foreign }) => (foreign ? sendElsewhere() : raisePrice())),
  };

  const raisePrice = () => void (cents += 200);
  const sendElsewhere = () => void (isForeign = true);
  const section = () => html`
    <h2>Domains</h2>
    <form method="post" action="/control/domains">
      <button>Raise the price</button>
      <button name="foreign" value="yes">Answer a foreign checkout once</button>
    </form>
  `;
  return { routes, controls: { raisePrice, sendElsewhere }, section } satisfies Area;
}
