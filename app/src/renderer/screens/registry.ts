// Every business screen that the main window can open, one row each. A screen exists for the owner once its row has a
// `load`, such as `load: () => import('./brain/index.ts')`. Nothing of it, not even its sheet, is fetched before it
// is opened.
import type { DestinationId } from '../shared/destination-ids.ts';
import type { WordKey } from '../words/lookup.ts';
import type { Screen } from './host/context.ts';
import type { ScreenPaths } from './host/paths.ts';
import type { ScreenName } from './names.ts';

export type { Screen } from './host/context.ts';
export type { MountedScreen } from './host/screen.ts';
export { screenNames, type ScreenName } from './names.ts';

export type Department = 'marketing' | 'sales' | 'finance' | 'support' | 'operations';

export interface ScreenRow {
  title: WordKey;
  /** The destination that leads here. Without one, only other features open the screen. */
  button?: DestinationId;
  /** The palette leaves it out: only the places that have its button lead here. */
  unlisted?: true;
  /**
   * The chat stays beside the screen, with the agent of the first of these departments that has one, else with the
   * manager. Without it the screen takes the whole main area.
   */
  chatWith?: Department[];
  /** Rather than the manager, the marketing agent is made on first use. */
  makesMarketing?: true;
  /** Only for a web screen: links to these paths of the platform's website open it there. */
  paths?: ScreenPaths;
  load?: LoadScreen;
}

export type LoadScreen = () => Promise<Screen>;

export const SCREENS: Record<ScreenName, ScreenRow> = {
  core: { title: 'core_title', button: 'btn-core', load: () => import('./core/index.ts') },
  /** A page of its own, which the main process lays over the pane. */
  team: { title: 'team_live_title', button: 'btn-team-live' },
  workroom: {
    title: 'workroom_title',
    button: 'btn-workroom',
    load: () => import('./build-room/index.ts'),
  },
  plan: { title: 'plan_manage', button: 'btn-plan', load: () => import('./plan/index.ts') },
  upgrade: { title: 'plan_upgrade', button: 'btn-plan-upgrade', load: () => import('./upgrade/index.ts') },
  keys: {
    title: 'perm_keys_title',
    button: 'btn-keys',
    unlisted: true,
    load: () => import('./keys-and-access/index.ts'),
  },
  outreach: {
    title: 'outreach_title',
    button: 'btn-outreach',
    chatWith: ['marketing'],
    makesMarketing: true,
    paths: { home: '/audiences/campaigns', routes: ['/audiences', '/audiences/:section', '/audience'] },
    load: () => import('../web-screens/outreach/index.ts'),
  },
  phone: {
    title: 'phone_agents_title',
    button: 'btn-phone',
    chatWith: ['support', 'sales'],
    paths: { home: '/voice-agents', routes: ['/voice-agents'] },
    load: () => import('../web-screens/phone-agents/index.ts'),
  },
  brain: {
    title: 'brain_title',
    button: 'btn-brain',
    chatWith: [],
    load: () => import('./brain/index.ts'),
  },
  social: {
    title: 'social_title',
    button: 'btn-social',
    chatWith: ['marketing'],
    makesMarketing: true,
    load: () => import('./social/index.ts'),
  },
  graphics: {
    title: 'graphics_title',
    button: 'btn-graphics',
    chatWith: ['marketing'],
    load: () => import('./graphics/index.ts'),
  },
  design: {
    title: 'design_title',
    button: 'btn-design',
    chatWith: ['marketing'],
    load: () => import('./design-library/index.ts'),
  },
  video: {
    title: 'video_title',
    button: 'btn-video',
    chatWith: ['marketing'],
    load: () => import('./video/index.ts'),
  },
  avatars: {
    title: 'avatars_title',
    button: 'btn-avatars',
    chatWith: ['marketing'],
    load: () => import('./avatars/index.ts'),
  },
  contracts: {
    title: 'contracts_title',
    button: 'btn-contracts',
    chatWith: ['sales', 'finance'],
    load: () => import('./contracts/index.ts'),
  },
  voice: {
    title: 'voice_studio_title',
    button: 'btn-voice-studio',
    chatWith: ['support', 'sales'],
    load: () => import('./voice-studio/index.ts'),
  },
  studio: { title: 'studio_title', button: 'btn-studio-embed', load: () => import('./app-builder/index.ts') },
  timeclock: {
    title: 'time_clock_title',
    button: 'btn-time-clock',
    chatWith: ['operations'],
    paths: { home: '/time-clock', routes: ['/time-clock', '/time-clock/:section'] },
    load: () => import('../web-screens/time-clock/index.ts'),
  },
  channels: {
    title: 'page_channels',
    button: 'btn-page-channels',
    chatWith: [],
    load: () => import('./accounts-and-channels/index.ts'),
  },
  agent_perms: {
    title: 'page_agent_perms',
    button: 'btn-page-agent-perms',
    chatWith: [],
    load: () => import('./agent-permissions/index.ts'),
  },
  webhooks: {
    title: 'page_webhooks',
    button: 'btn-page-webhooks',
    chatWith: [],
    load: () => import('./webhooks/index.ts'),
  },
  api_keys: {
    title: 'page_api_keys',
    button: 'btn-page-api-keys',
    load: () => import('./api-keys/index.ts'),
  },
  mcp: { title: 'page_mcp', button: 'btn-page-mcp', load: () => import('./connect-to-ai/index.ts') },
  workspace: {
    title: 'page_workspace',
    button: 'btn-page-workspace',
    load: () => import('./workspace/index.ts'),
  },
  profile: { title: 'page_profile', button: 'btn-page-profile', load: () => import('./profile/index.ts') },
  systems: {
    title: 'page_systems',
    button: 'btn-page-systems',
    chatWith: [],
    load: () => import('./systems/index.ts'),
  },
  app_hub: { title: 'page_app_hub', button: 'btn-page-app-hub', load: () => import('./app-hub/index.ts') },
  ideas: {
    title: 'page_ideas',
    button: 'btn-page-ideas',
    chatWith: ['marketing'],
    load: () => import('./ideas/index.ts'),
  },
  gallery: {
    title: 'page_gallery',
    button: 'btn-page-gallery',
    chatWith: ['marketing'],
    load: () => import('./gallery/index.ts'),
  },
  voice_talk: {
    title: 'page_voice_talk',
    button: 'btn-page-voice-talk',
    load: () => import('./talk-live/index.ts'),
  },
  help: { title: 'page_help', button: 'btn-page-help', load: () => import('./support/help.ts') },
  feature_request: {
    title: 'page_feature_request',
    button: 'btn-page-feature-request',
    load: () => import('./support/feature-request.ts'),
  },
};
