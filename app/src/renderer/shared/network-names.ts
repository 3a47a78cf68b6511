// The names of social networks by the platform's ids, in display order.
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

export const networkLabel = (id: string): string =>
  Object.hasOwn(networkNames, id) ? networkNames[id as NetworkId] : id;
