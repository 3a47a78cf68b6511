// The business's accounts on social networks as the platform keeps them, and which agents may post with each.
import { withOrWithout } from '../../shared/with-or-without.ts';
import { route } from '../../../shared/platform-path.ts';
import { asList, asRecord, asText, listIn, type ScreenContext } from '../host/index.ts';
import type { Agent, SharedLists } from './frame.ts';
import { readSlots, type Slots } from './slots.ts';

export type Account = ReturnType<typeof readAccount>;
export type Network = ReturnType<typeof readNetwork>;

const readAccount = (entry: unknown) => {
  const { account_id, platform, display_name, username, status, profile_url } = asRecord(entry);
  return {
    id: asText(account_id),
    platform: asText(platform),
    name: asText(display_name) || asText(username) || asText(platform),
    username: asText(username),
    isLost: status === 'needs_reconnect',
    page: asText(profile_url),
  };
};

const readNetwork = (entry: unknown) => {
  const { id, label, capabilities = ['carousel'] } = asRecord(entry);
  return { id: asText(id), label: asText(label) || asText(id), abilities: asList(capabilities).map(asText) };
};

export const isLinked = ({ socialAccounts }: Agent, { platform, id }: Pick<Account, 'platform' | 'id'>) =>
  socialAccounts[platform.toLowerCase()]?.includes(id) ?? false;

/** For each changed agent, by its id: whether to link the agent to the account. Other agents stay as they are. */
type LinkChanges = ReadonlyMap<string, boolean>;

/**
 * Returns a function that tells what to save for the chosen agents. An agent whose link was changed and then changed
 * back stays among the changes, because an earlier save may have failed after storing some of them.
 */
export function linkChanges(agents: Agent[], account: Account) {
  const touched = new Set<string>();
  return (chosen: ReadonlySet<string>): LinkChanges => {
    for (const agent of agents) if (chosen.has(agent.id) !== isLinked(agent, account)) touched.add(agent.id);
    return new Map([...touched].map((id) => [id, chosen.has(id)]));
  };
}

type Caller = Pick<ScreenContext, 'get' | 'api'>;

export const socialAccounts = (ctx: Caller, pools: Pick<SharedLists, 'workers' | 'forget'>) => ({
  /** `known` are the slots as last read, for an answer that doesn't mention slots. */
  async read(known: Slots) {
    const [answer, agents] = await Promise.all([
      ctx.get('/api/connections/zernio/status?refresh=true'),
      pools.workers(),
    ]);
    const { configured, entitlement } = asRecord(answer);
    return {
      isSetUp: configured === true,
      accounts: listIn(answer, 'accounts').map(readAccount),
      networks: listIn(answer, 'platforms').map(readNetwork),
      slots: entitlement ? readSlots(entitlement) : known,
      agents,
    };
  },

  /** The platform replaces an agent's whole list of accounts, so the list is read again just before the change. */
  async link(account: Account, changes: LinkChanges) {
    const network = account.platform.toLowerCase();
    pools.forget();
    try {
      for (const agent of await pools.workers()) {
        const wanted = changes.get(agent.id);
        if (wanted === undefined || wanted === isLinked(agent, account)) continue;
        await ctx.api('POST', route`/api/agents/${agent.id}/social-accounts`, {
          platform: network,
          account_ids: withOrWithout(agent.socialAccounts[network] ?? [], account.id, wanted),
        });
      }
    } finally {
      pools.forget();
    }
  },

  /** Starts a sign-in at the network. The returned `cancel` ends this sign-in. */
  async connect(platform: string) {
    const answer = await ctx.api('ASK', '/api/connections/zernio/oauth/url', { platform });
    const { url, state } = asRecord(answer);
    const cancel = () => ctx.api('ASK', '/api/connections/zernio/oauth/cancel', { state });
    return { url, cancel: state ? cancel : undefined };
  },

  disconnect: ({ id }: Account) => ctx.api('SET', '/api/connections/zernio/disconnect', { account_id: id }),

  /** Returns the address of the payment page; undefined if there is none. */
  async buySlots(quantity: number) {
    const answer = await ctx.api('ASK', '/api/connections/zernio/slots/checkout', { quantity });
    return asRecord(answer).checkout_url;
  },
});
