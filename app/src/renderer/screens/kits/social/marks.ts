// How networks, accounts and businesses are shown: a tile, a picture with its network, a dot.
import { h } from '../../host/index.ts';
import { networkLabel } from '../../../shared/network-names.ts';
import { networkOf } from './networks.ts';

const SVG = 'http://www.w3.org/2000/svg';

interface TileOptions {
  size?: number;
  /** The tile's name for screen readers. Empty where the network's name stands beside the tile. */
  title?: string;
}

/** A network's logo on its brand color. An unknown network shows its first letter. */
export function networkTile(
  id: string,
  { size = 20, title = networkLabel(id) }: TileOptions = {},
): HTMLElement {
  const network = networkOf(id);
  const tile = h('span.network-tile', {
    ...(title ? { role: 'img', ariaLabel: title, dataset: { tip: title } } : { ariaHidden: 'true' }),
    style: {
      inlineSize: `${size}px`,
      blockSize: `${size}px`,
      borderRadius: `${Math.round(size * 0.28)}px`,
      ...(network && { background: network.ground }),
    },
  });
  if (!network) {
    tile.append(id.slice(0, 1).toUpperCase() || '?');
    return tile;
  }
  const mark = document.createElementNS(SVG, 'svg');
  const path = mark.appendChild(document.createElementNS(SVG, 'path'));
  path.setAttribute('d', network.mark);
  const side = String(Math.round(size * 0.6));
  for (const [name, value] of Object.entries({ viewBox: '0 0 24 24', width: side, height: side }))
    mark.setAttribute(name, value);
  mark.setAttribute('fill', network.ink ?? '#ffffff');
  mark.ariaHidden = 'true';
  tile.append(mark);
  return tile;
}

export interface SocialAccount {
  display_name: string;
  /** The name on the network, with or without "@". */
  username: string;
  platform: string;
  avatar_url: string;
}

const withoutAt = (name: string) => name.replace(/^@/, '');

export function initialsOf(name: string): string {
  const words = withoutAt(name).trim().split(/\s+/).filter(Boolean);
  const letters =
    words.length > 1 ? words.slice(0, 2).map((word) => [...word][0]) : [...(words[0] ?? '?')].slice(0, 2);
  return letters.join('').toUpperCase();
}

interface AccountOptions {
  /** The network to show if there is no account, or if the account names no network. */
  platform?: string;
  size?: number;
  badge?: boolean;
}

const nameOf = (account: Partial<SocialAccount> | undefined, platform: string) =>
  account?.display_name || account?.username || (platform ? networkLabel(platform) : '');

/** The account's picture, else its initials. */
export function accountPicture(
  account: Partial<SocialAccount> | undefined,
  { platform: standIn = '', size = 32, badge = true }: AccountOptions = {},
): HTMLElement {
  const platform = account?.platform || standIn;
  const name = nameOf(account, platform);
  const initials = h(
    'span.account-initials',
    { style: { fontSize: `${Math.max(9, Math.round(size * 0.36))}px` } },
    initialsOf(name),
  );
  const picture: HTMLElement = account?.avatar_url
    ? h('img', {
        src: account.avatar_url,
        alt: '',
        loading: 'lazy',
        referrerPolicy: 'no-referrer',
        onerror: () => picture.replaceWith(initials),
      })
    : initials;
  return h(
    'span.account-picture',
    { dataset: { tip: name }, style: { inlineSize: `${size}px`, blockSize: `${size}px` } },
    picture,
    badge &&
      platform &&
      h('span.account-badge', networkTile(platform, { size: Math.max(12, Math.round(size * 0.46)) })),
  );
}

export function accountLine(account: Partial<SocialAccount> | undefined, options: AccountOptions = {}) {
  const platform = account?.platform || options.platform || '';
  return h(
    'span.account-line',
    accountPicture(account, { size: 30, ...options }),
    h(
      'span.meta',
      h('bdi.name', { 'data-row-name': '' }, nameOf(account, platform)),
      account?.username && h('span.sub', { dir: 'ltr' }, `@${withoutAt(account.username)}`),
    ),
  );
}

export const businessDot = (color: string) => h('span.business-dot', { style: { background: color } });
