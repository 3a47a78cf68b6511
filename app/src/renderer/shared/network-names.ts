// What the social networks are called, by the platform's ids, in the order in which they are listed.
export const networkNames = {
  instagram: 'Instagram',
  tiktok: 'TikTok',
  youtube: 'YouTube',
  facebook: 'Facebook',
  linkedin: 'LinkedIn',
  twitter: 'X',
  threads: 'Threads',
  pinterest: 'Pinterest',
  reddit: 'Reddit',
  bluesky: 'Bluesky',
  googlebusiness: 'Google Business',
  telegram: 'Telegram',
  snapchat: 'Snapchat',
  discord: 'Discord',
} as const;

export type NetworkId = keyof typeof networkNames;

/** A network that isn't known here is called by its id. */
export const networkLabel = (id: string): string =>
  Object.hasOwn(networkNames, id) ? networkNames[id as NetworkId] : id;
