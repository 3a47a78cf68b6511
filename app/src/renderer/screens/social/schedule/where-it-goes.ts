// On which network and account a post goes out, and in which form. The owner's wish holds wherever it can be; elsewhere
// what can be stands in for it, and the wish waits.
import { networkIds } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import {
  firstFormat,
  formatRefusal,
  FORMATS,
  networkAllows,
  type Catalog,
  type Format,
} from '../limits/catalog.ts';
import type { Slot } from '../post-records.ts';
import type { Kind } from '../records.ts';

export const USUAL_NETWORKS = ['instagram', 'tiktok', 'youtube', 'facebook', 'linkedin'];

export interface Wish {
  network: string;
  /** Empty is the network's usual one. */
  account: string;
  format: string;
}

interface Facts {
  /** Of what is posted; nothing until that is known. */
  kind: Kind | undefined;
  /** The networks that its item names. */
  platforms: readonly string[];
  /** The planned post that is changed. Its own network and form can always be chosen, whatever the catalog says today. */
  slot: Slot | undefined;
  catalog: Catalog | undefined;
}

type Accounts = Pick<Hub, 'accounts' | 'usualAccount' | 'isAccountChosen'>;

export type Place = ReturnType<typeof whereItGoes>;

export function whereItGoes(wish: Wish, { kind, platforms, slot, catalog }: Facts, hub: Accounts) {
  const connected = hub.accounts().map(({ platform }) => platform);
  const own = slot?.platform ?? '';
  // while the kind isn't known, all of them
  const offered = [...new Set([...platforms, ...connected, own, wish.network, ...USUAL_NETWORKS])].filter(
    (id) => id && (id === own || (networkIds.includes(id) && (!kind || networkAllows(catalog, id, kind)))),
  );
  const network = offered.includes(wish.network) ? wish.network : (offered[0] ?? '');
  const account = (network === wish.network && wish.account) || hub.usualAccount(network);

  const wished = FORMATS.find((one) => one === wish.format);
  const isKept = network === own && wished === slot?.format;
  const fits = wished && (isKept || !kind || !formatRefusal(catalog, network, wished, kind));
  const format: Format = fits ? wished : ((kind && firstFormat(catalog, network, kind)) ?? 'post');

  return {
    offered,
    network,
    account,
    isAccountChosen: hub.isAccountChosen(network, account),
    format,
    /** Why a form can't be; empty where it can. */
    refusals: FORMATS.map((one) => (kind ? formatRefusal(catalog, network, one, kind) : '')),
  };
}

/** Back on its own network a planned post is what it was. */
export const onNetwork = (network: string, wish: Wish, slot: Slot | undefined): Wish =>
  network === slot?.platform
    ? { network, account: slot.account, format: slot.format }
    : { ...wish, network, account: '' };
