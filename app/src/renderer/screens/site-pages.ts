// Pages of the platform's website that agents link to and that one of our screens shows, in the order in which the
// build room offers them. Screens import this list from here, since registry.ts itself imports every screen.
import type { WordKey } from '../words/lookup.ts';
import type { ScreenName } from './names.ts';

export interface SitePage {
  /** Stands for this path and all paths below it. */
  path: string;
  screen: ScreenName;
  title: WordKey;
}

export const sitePages: SitePage[] = [
  { path: '/connections', screen: 'channels', title: 'page_channels' },
  { path: '/agents', screen: 'team', title: 'team_live_title' },
  { path: '/my-apps', screen: 'studio', title: 'studio_title' },
  { path: '/audiences', screen: 'outreach', title: 'outreach_title' },
  { path: '/content', screen: 'social', title: 'social_title' },
  { path: '/brain', screen: 'brain', title: 'brain_title' },
  { path: '/contracts', screen: 'contracts', title: 'contracts_title' },
  { path: '/creative-generator', screen: 'graphics', title: 'graphics_title' },
  { path: '/video-studio', screen: 'video', title: 'video_title' },
  { path: '/credit-usage', screen: 'plan', title: 'plan_manage' },
  { path: '/avatars', screen: 'avatars', title: 'avatars_title' },
  { path: '/voice-studio', screen: 'voice', title: 'voice_studio_title' },
];

export const liesAt = (start: string, path: string) => path === start || path.startsWith(`${start}/`);

/** The page whose `path` is this path or lies above it. Give the path without its query. */
export const sitePageAt = (path: string) => sitePages.find((page) => liesAt(page.path, path));
