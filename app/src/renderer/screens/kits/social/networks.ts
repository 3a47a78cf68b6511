// The social networks with their brand marks; and the colors of businesses. All these colors are data: they fill tiles
// and dots, never text.
import bluesky from 'simple-icons/icons/bluesky.svg';
import discord from 'simple-icons/icons/discord.svg';
import facebook from 'simple-icons/icons/facebook.svg';
import instagram from 'simple-icons/icons/instagram.svg';
import pinterest from 'simple-icons/icons/pinterest.svg';
import reddit from 'simple-icons/icons/reddit.svg';
import snapchat from 'simple-icons/icons/snapchat.svg';
import telegram from 'simple-icons/icons/telegram.svg';
import threads from 'simple-icons/icons/threads.svg';
import tiktok from 'simple-icons/icons/tiktok.svg';
import x from 'simple-icons/icons/x.svg';
import youtube from 'simple-icons/icons/youtube.svg';
import { networkNames, type NetworkId } from '../../../shared/network-names.ts';

interface Network {
  /** The SVG path of the logo, in a box of 24 by 24. */
  mark: string;
  ground: string;
  ink?: string;
}

const markIn = (svg: string) => / d="([^"]+)"/.exec(svg)?.[1] ?? '';

// our own drawings: the letters "in", and a shop with an awning
const linkedin =
  'M3 9h4v12H3zM5 3a2.2 2.2 0 1 1 0 4.4A2.2 2.2 0 0 1 5 3zM9.5 9h3.8v1.7c.6-1.1 1.9-2 3.8-2 3.5 0 4.4 2.2 4.4 5.3v7h-4v-6.2c0-1.6-.3-2.9-2-2.9s-2 1.4-2 2.9V21h-4z';
const shop =
  'M4 3h16l2 6a3 3 0 0 1-5 2.2A3.4 3.4 0 0 1 12 11a3.4 3.4 0 0 1-5 .2A3 3 0 0 1 2 9zM4 13.6h2.5a6 6 0 0 0 .5-.2 6 6 0 0 0 5 .1 6 6 0 0 0 5-.1l.5.2H20V21h-6v-5h-4v5H4z';

const networks = {
  instagram: { mark: markIn(instagram), ground: '#e1306c' },
  tiktok: { mark: markIn(tiktok), ground: '#000000' },
  youtube: { mark: markIn(youtube), ground: '#ff0000' },
  facebook: { mark: markIn(facebook), ground: '#0866ff' },
  linkedin: { mark: linkedin, ground: '#0a66c2' },
  twitter: { mark: markIn(x), ground: '#000000' },
  threads: { mark: markIn(threads), ground: '#000000' },
  pinterest: { mark: markIn(pinterest), ground: '#bd081c' },
  reddit: { mark: markIn(reddit), ground: '#ff4500' },
  bluesky: { mark: markIn(bluesky), ground: '#1185fe' },
  googlebusiness: { mark: shop, ground: '#4285f4' },
  telegram: { mark: markIn(telegram), ground: '#26a5e4' },
  snapchat: { mark: markIn(snapchat), ground: '#fffc00', ink: '#000000' },
  discord: { mark: markIn(discord), ground: '#5865f2' },
} satisfies Record<NetworkId, Network>;

export const networkIds = Object.keys(networkNames);

export const networkOf = (id: string): Network | undefined =>
  Object.hasOwn(networks, id) ? networks[id as NetworkId] : undefined;

const businessColors = [
  '#0071E3',
  '#C9302C',
  '#8E6C3A',
  '#1A7F37',
  '#7A3EC8',
  '#B25000',
  '#00788A',
  '#B4246E',
];

/** `at` is the business's position in the platform's list of businesses. One that isn't listed gets the first color. */
export const businessColor = (at: number) => businessColors[Math.max(0, at) % businessColors.length]!;
