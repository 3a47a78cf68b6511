// Accounts on social networks, and how many the plan allows. The areas of the practice platform (`areas.ts`) get them
// by `shared(openSocialAccounts)`.
import { randomUUID } from 'node:crypto';
import type { Business, Businesses } from '../businesses/businesses.ts';
import { sentIds } from '../businesses/collection.ts';
import type { Errands } from '../errands/errands.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';

const platforms = [
  { id: 'instagram', label: 'Instagram', capabilities: ['carousel', 'story', 'reel'] },
  { id: 'facebook', label: 'Facebook', capabilities: ['carousel', 'video', 'story'] },
  { id: 'tiktok', label: 'TikTok', capabilities: ['slideshow', 'video'] },
  { id: 'linkedin', label: 'LinkedIn', capabilities: ['carousel', 'video'] },
  { id: 'youtube', label: 'YouTube', capabilities: ['video'] },
  { id: 'x', label: 'X', capabilities: ['carousel', 'video'] },
  { id: 'threads', label: 'Threads', capabilities: ['carousel', 'video'] },
  { id: 'pinterest', label: 'Pinterest' },
  { id: 'whatsapp_channel', label: 'WhatsApp Channels', capabilities: ['connectOnly'] },
];

const PRICE = 6;
const INCLUDED = 5;

export interface SocialAccount {
  account_id: string;
  platform: string;
  display_name: string;
  username: string;
  status: string;
  profile_url?: string;
}

const bakeryAccounts = (): SocialAccount[] => [
  {
    account_id: 'social-instagram',
    platform: 'instagram',
    display_name: 'Olive Street Bakery',
    username: 'olivestreetbakery',
    status: 'active',
    profile_url: 'https://instagram.practice.example/olivestreetbakery',
  },
  {
    account_id: 'social-facebook',
    platform: 'facebook',
    display_name: 'מאפיית רחוב הזית',
    username: 'olivestreet',
    status: 'needs_reconnect',
  },
  {
    account_id: 'social-cafe',
    platform: 'facebook',
    display_name: 'The Corner Café',
    username: 'cornercafe',
    status: 'active',
    profile_url: 'https://facebook.practice.example/cornercafe',
  },
  {
    account_id: 'social-youtube',
    platform: 'youtube',
    display_name: 'Olive Street Kitchen',
    username: 'olivestreetkitchen',
    status: 'active',
  },
];

/** Each business has its own accounts, but the owner's plan limits their total number. */
export function openSocialAccounts() {
  const kept = [{ id: 'business-bakery', owner: 'owner-dana', accounts: bakeryAccounts() }];
  const slots = new Map<string, { purchased: number; pending: number }>();
  return ({ id, owner }: Pick<Business, 'id' | 'owner'>) => {
    const own = kept.find((one) => one.id === id) ?? { id, owner, accounts: [] };
    if (!kept.includes(own)) kept.push(own);
    const bought = slots.get(owner) ?? { purchased: 0, pending: 0 };
    slots.set(owner, bought);
    const all = kept.filter((one) => one.owner === owner);
    return {
      accounts: own.accounts,
      slots: bought,
      used: all.reduce((sum, { accounts }) => sum + accounts.length, 0),
    };
  };
}

type OwnedAccounts = ReturnType<ReturnType<typeof openSocialAccounts>>;

/** The business's TikTok account, to which videos and slideshows are posted. */
export function tikTokAccount({ accounts }: OwnedAccounts) {
  const account = accounts.find(({ platform }) => platform === 'tiktok');
  if (!account) throw new Refusal(409, 'Connect a TikTok account first');
  return account;
}

/** How many accounts the plan allows, and whether another one can be connected. */
export function entitlement({ used, slots: { purchased, pending } }: OwnedAccounts) {
  const allowance = INCLUDED + purchased;
  return {
    enforced: true,
    can_connect: used + pending < allowance,
    used,
    allowance,
    pending,
    plan: 'Business',
    plan_free_slots: INCLUDED,
    purchased_slots: purchased,
    upgrade_available: true,
    upgrade_plan_label: 'Elite',
    upgrade_plan_slots: 10,
    price_usd: PRICE,
    max_slots_per_purchase: 10,
    over_limit: used > allowance,
  };
}

/** The routes of the social hub (`social/`) call the network X by its old name, "twitter". */
const connectedAs = (network: unknown) => (network === 'twitter' ? 'x' : network);
export const namesInHub = platforms.map(({ id }) => (id === 'x' ? 'twitter' : id));

export function socialRoutes(
  { agentOf, openBusiness }: Businesses,
  errands: Errands,
  socialOf: ReturnType<typeof openSocialAccounts>,
): Routes {
  const own = (call: Call) => socialOf(openBusiness(call));
  const states = new Map<string, string>();

  return {
    'GET /api/connections/zernio/status': (call) => ({
      body: {
        configured: true,
        enabled: true,
        accounts: own(call).accounts,
        platforms,
        entitlement: entitlement(own(call)),
      },
    }),
    'GET /api/connections/zernio/entitlement': (call) => ({ body: entitlement(own(call)) }),
    'POST /api/connections/zernio/oauth/url': (call) => {
      const social = own(call);
      const network = platforms.find(({ id }) => id === connectedAs(call.body.platform));
      if (!network) throw new Refusal(422, 'Unknown network');
      const { used, allowance } = entitlement(social);
      const lost = social.accounts.find((one) => one.platform === network.id && one.status !== 'active');
      if (!lost && used >= allowance)
        throw new Refusal(
          402,
          'All your social account slots are in use. Buy one to connect another account.',
        );
      const state = randomUUID();
      states.set(state, network.id);
      const end = () => void (states.delete(state) && lost === undefined && social.slots.pending--);
      if (!lost) social.slots.pending++;
      const url = errands.begin({
        place: 'sign-in',
        what: network.id,
        refuse: end,
        finish(name = 'Olive Street') {
          end();
          if (lost) lost.status = 'active';
          else
            social.accounts.push({
              account_id: `social-${state}`,
              platform: network.id,
              display_name: name,
              username: name.toLowerCase().replaceAll(' ', ''),
              status: 'active',
            });
        },
      });
      return { body: { url, state } };
    },
    'POST /api/connections/zernio/oauth/cancel': (call) => {
      const network = states.get(asText(call.body.state));
      if (network) errands.refuse('sign-in', network);
      return { body: { ok: true } };
    },
    'POST /api/connections/zernio/slots/checkout': (call) => {
      const social = own(call);
      const quantity = Number(call.body.quantity);
      if (!(quantity >= 1 && quantity <= 10)) throw new Refusal(422, 'Choose 1 to 10 slots');
      const checkout_url = errands.begin({
        place: 'checkout',
        what: `${quantity} social account slots`,
        finish: () => void (social.slots.purchased += quantity),
      });
      return { body: { checkout_url } };
    },
    'POST /api/connections/zernio/disconnect': (call) => {
      const { accounts } = own(call);
      const at = accounts.findIndex(({ account_id }) => account_id === call.body.account_id);
      if (at < 0) throw new Refusal(404, 'Social account not found');
      accounts.splice(at, 1);
      return { body: { ok: true } };
    },
    'POST /api/agents/{agent}/social-accounts': (call) => {
      const agent = agentOf(call);
      const linked = { ...agent.socialAccounts, [asText(call.body.platform)]: sentIds(call, 'account_ids') };
      agent.socialAccounts = linked;
      return { body: { social_accounts: linked } };
    },
  };
}
