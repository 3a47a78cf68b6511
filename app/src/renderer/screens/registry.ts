// Every business screen that the main window can open, one row each. The owner sees a screen once its row has a `load`,
// such as `load: () => import('./brain/index.ts')`. The screen's code and styles are loaded when it is first opened.
//
// To add a screen, copy `api-keys/` and give its row here a `load`. `index.ts` exports `mount(root, ctx)` and `words`
// and puts the views together; `routes.ts` has the platform's routes and the readers of their answers; `words.ts` has
// its `wordTable`; then there is a file for each view, tab or dialog. Rules that can be tested without a page are
// modules without DOM, such as `social/schedule/planning.ts`. A screen may use `host/index.ts`, its context in
// `host/context.ts`, the window's `controls/`, and `kits/`.
//
// The row also adds the screen to the tests that walk through all screens, to the screenshots and to the benchmark;
// `QV_SCREENS=api_keys` limits each of these to the screens named.
import { commandOf, type DestinationId } from '../commands.ts';
import type { Screen } from './host/context.ts';
import type { ScreenPaths } from './host/paths.ts';
import type { ScreenName } from './names.ts';

export type { Screen } from './host/context.ts';
export type { MountedScreen } from './host/screen.ts';
export { screenNames, type ScreenName } from './names.ts';

export type Department = 'marketing' | 'sales' | 'finance' | 'support' | 'operations';

export interface ScreenRow {
  /** The command that opens the screen and gives it its title. */
  button: DestinationId;
  /** Left out of the command palette: only buttons elsewhere open the screen. */
  unlisted?: true;
  /**
   * Keeps the chat beside the screen, with the agent of the first of these departments that has one, else with the
   * manager, the agent that leads the others. Without `chatWith`, the screen takes the whole main area.
   */
  chatWith?: Department[];
  /** Creates a marketing agent on first use, where the chat would else open with the manager. */
  makesMarketing?: true;
  /** Links to these paths of the platform's website open this screen, each at the part that the path names. */
  paths?: ScreenPaths;
  load?: LoadScreen;
}

export type LoadScreen = () => Promise<Screen>;

export const SCREENS: Record<ScreenName, ScreenRow> = {
  core: { button: 'btn-core', load: () => import('./core/index.ts') },
  /** Has no `load`: the live team is a separate page, which the main process shows in the place of a screen. */
  team: { button: 'btn-team-live' },
  workroom: {
    button: 'btn-workroom',
    load: () => import('./build-room/index.ts'),
  },
  plan: { button: 'btn-plan', load: () => import('./plan/index.ts') },
  upgrade: { button: 'btn-plan-upgrade', load: () => import('./upgrade/index.ts') },
  keys: {
    button: 'btn-keys',
    unlisted: true,
    load: () => import('./keys-and-access/index.ts'),
  },
  outreach: {
    button: 'btn-outreach',
    chatWith: ['marketing'],
    makesMarketing: true,
    paths: { home: '/audiences/campaigns', routes: ['/audiences', '/audiences/:section', '/audience'] },
    load: () => import('../web-screens/outreach/index.ts'),
  },
  phone: {
    button: 'btn-phone',
    chatWith: ['support', 'sales'],
    paths: { home: '/voice-agents', routes: ['/voice-agents'] },
    load: () => import('../web-screens/phone-agents/index.ts'),
  },
  brain: {
    button: 'btn-brain',
    chatWith: [],
    load: () => import('./brain/index.ts'),
  },
  social: {
    button: 'btn-social',
    chatWith: ['marketing'],
    makesMarketing: true,
    load: () => import('./social/index.ts'),
  },
  graphics: {
    button: 'btn-graphics',
    chatWith: ['marketing'],
    load: () => import('./graphics/index.ts'),
  },
  design: {
    button: 'btn-design',
    chatWith: ['marketing'],
    load: () => import('./design-library/index.ts'),
  },
  video: {
    button: 'btn-video',
    chatWith: ['marketing'],
    load: () => import('./video/index.ts'),
  },
  avatars: {
    button: 'btn-avatars',
    chatWith: ['marketing'],
    load: () => import('./avatars/index.ts'),
  },
  contracts: {
    button: 'btn-contracts',
    chatWith: ['sales', 'finance'],
    load: () => import('./contracts/index.ts'),
  },
  voice: {
    button: 'btn-voice-studio',
    chatWith: ['support', 'sales'],
    load: () => import('./voice-studio/index.ts'),
  },
  studio: { button: 'btn-studio-embed', load: () => import('./app-builder/index.ts') },
  timeclock: {
    button: 'btn-time-clock',
    chatWith: ['operations'],
    paths: { home: '/time-clock', routes: ['/time-clock', '/time-clock/:section'] },
    load: () => import('../web-screens/time-clock/index.ts'),
  },
  channels: {
    button: 'btn-page-channels',
    chatWith: [],
    load: () => import('./accounts-and-channels/index.ts'),
  },
  agent_perms: {
    button: 'btn-page-agent-perms',
    chatWith: [],
    load: () => import('./agent-permissions/index.ts'),
  },
  webhooks: {
    button: 'btn-page-webhooks',
    chatWith: [],
    load: () => import('./webhooks/index.ts'),
  },
  api_keys: {
    button: 'btn-page-api-keys',
    load: () => import('./api-keys/index.ts'),
  },
  mcp: { button: 'btn-page-mcp', load: () => import('./connect-to-ai/index.ts') },
  workspace: {
    button: 'btn-page-workspace',
    load: () => import('./workspace/index.ts'),
  },
  profile: { button: 'btn-page-profile', load: () => import('./profile/index.ts') },
  systems: {
    button: 'btn-page-systems',
    chatWith: [],
    load: () => import('./systems/index.ts'),
  },
  app_hub: { button: 'btn-page-app-hub', load: () => import('./app-hub/index.ts') },
  ideas: {
    button: 'btn-page-ideas',
    chatWith: ['marketing'],
    load: () => import('./ideas/index.ts'),
  },
  gallery: {
    button: 'btn-page-gallery',
    chatWith: ['marketing'],
    load: () => import('./gallery/index.ts'),
  },
  voice_talk: {
    button: 'btn-page-voice-talk',
    load: () => import('./talk-live/index.ts'),
  },
  help: { button: 'btn-page-help', load: () => import('./support/help.ts') },
  feature_request: {
    button: 'btn-page-feature-request',
    load: () => import('./support/feature-request.ts'),
  },
};

export const screenTitle = (name: ScreenName) => commandOf(SCREENS[name].button).label;
