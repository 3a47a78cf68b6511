// What the tabs of this screen share: sign-ins in the browser, the lists of agents and apps, and a line for failures.
import { qv2 } from '../../shared/qv2.ts';
import { isWebAddress } from '../../../shared/web-address.ts';
import { whenNear } from '../../shared/when-near.ts';
import { outcomeBar } from '../../controls/outcome-bar.ts';
import { asRecord, asText, errorText, listIn, readFailure, type ScreenContext } from '../host/index.ts';
import { readOwnedApps, status, statusLine, type Named } from '../kits/account/index.ts';
import { signInWait } from './sign-in-wait.ts';
import { t } from './words.ts';

export interface Agent extends Named {
  isManager: boolean;
  /** The ids of the accounts that the agent may post with, by network. */
  socialAccounts: Record<string, string[]>;
}

export interface TabPane {
  node: HTMLElement;
  load(): unknown;
  /** Where the owner is inside the tab, such as a search or an open editor. */
  place?(): string;
}

export type SharedLists = ReturnType<typeof openSharedLists>;

/** Reads the agents and the apps once for all tabs, until `forget` is called. A failed read isn't remembered. */
export function openSharedLists(ctx: ScreenContext) {
  const held = new Map<string, Promise<unknown>>();

  function once<Answer>(name: string, read: () => Promise<Answer>): Promise<Answer> {
    const known = held.get(name) as Promise<Answer> | undefined;
    if (known) return known;
    const reading = read();
    held.set(name, reading);
    reading.catch(() => held.get(name) === reading && held.delete(name));
    return reading;
  }

  const agents = () =>
    once('agents', async () =>
      listIn(await ctx.get('/api/agents?include_archived=false'), 'agents').map(readAgent),
    );
  return {
    agents,
    workers: async () => (await agents()).filter(({ isManager }) => !isManager),
    apps: () => once('apps', () => readOwnedApps(ctx)),
    /** Asks the platform who has access, only for rows in sight and only for a few of them at a time. */
    inSight: whenNear('300px', 4),
    forget: () => held.clear(),
  };
}

function readAgent(entry: unknown): Agent {
  const { id, name, metadata } = asRecord(entry);
  const { is_agent_manager, social_accounts } = asRecord(metadata);
  const socialAccounts = Object.entries(asRecord(social_accounts)).map(([network, ids]) => [
    network,
    Array.isArray(ids) ? ids.map(asText) : [],
  ]);
  return {
    id: asText(id),
    name: asText(name) || asText(id),
    isManager: is_agent_manager === true,
    socialAccounts: Object.fromEntries(socialAccounts),
  };
}

export type Tab = ReturnType<typeof tabGround>;

/**
 * Makes what every tab needs, such as its line for failures and its row for a sign-in in the browser. `reload` reads
 * the tab's data again once a sign-in has ended.
 */
export function tabGround(
  ctx: ScreenContext,
  shared: SharedLists,
  awaited: { wait?: object },
  reload: () => unknown,
) {
  const line = statusLine();
  const wait = signInWait(ctx, line, awaited, reload);

  /** Opens an address from the platform's answer in the owner's browser. Throws if it isn't https or doesn't open. */
  async function openOutside(address: unknown) {
    const url = asText(address);
    if (!isWebAddress(url) || !/^https:/i.test(url)) throw new Error(t('socialConnect.card.errStart'));
    const { ok } = await qv2.openExternal(url);
    if (!ok) throw new Error(t('acc_channels_not_opened'));
  }

  return {
    ctx,
    sharedLists: shared,
    /** The line for failures, below the tab's content, where it stays in sight while the owner scrolls. */
    line: outcomeBar(line),
    wait,
    clear: () => status(line),
    /** Shows the platform's own reason, or `fallback` if the platform names none. */
    sayFailed(failure: unknown, fallback: string) {
      status(line, errorText(failure, fallback), 'error', failure);
      line.scrollIntoView({ block: 'nearest' });
    },
    say(text: string) {
      status(line, text, 'error');
      line.scrollIntoView({ block: 'nearest' });
    },
    openOutside,
    /** Opens a sign-in in the browser. Until the owner returns to the window, the tab shows that it waits. */
    async openAndWait(address: unknown, cancel?: () => Promise<unknown>) {
      await openOutside(address);
      wait.begin(cancel);
    },
  };
}

/** The platform's full error text, by which the screen finds its own sentence for a known refusal. */
export const refusalOf = (failure: unknown) => readFailure(failure).message;
