// Decides on which network and account a post is published, and in which format. The owner's choice counts where it is
// possible. Otherwise a possible value takes its place, and the choice is kept for later.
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
  /** An empty text stands for the network's usual account. */
  account: string;
  format: string;
}

interface Facts {
  /** The kind of the content; undefined until it is known. */
  kind: Kind | undefined;
  /** The networks of the post's item. */
  platforms: readonly string[];
  /**
   * The planned post that the owner is changing, if any. It may keep its network and format even if the catalog no
   * longer allows them.
   */
  slot: Slot | undefined;
  catalog: Catalog | undefined;
}

type Accounts = Pick<Hub, 'accounts' | 'usualAccount' | 'isAccountChosen'>;

export type Place = ReturnType<typeof whereItGoes>;

export function whereItGoes(wish: Wish, { kind, platforms, slot, catalog }: Facts, hub: Accounts) {
  const connected = hub.accounts().map(({ platform }) => platform);
  const own = slot?.platform ?? '';
  // until the kind of the post's content is known, all networks are offered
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
    /** For each of `FORMATS`, the reason why it can't be chosen; empty if it can be chosen. */
    refusals: FORMATS.map((one) => (kind ? formatRefusal(catalog, network, one, kind) : '')),
  };
}

/** The choices once the owner has picked `network`. If `slot` is planned there, its account and format come back. */
export const onNetwork = (network: string, wish: Wish, slot: Slot | undefined): Wish =>
  network === slot?.platform
    ? { network, account: slot.account, format: slot.format }
    : { ...wish, network, account: '' };
