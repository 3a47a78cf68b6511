// Where a path of the platform's website leads: to one of our screens, else to the platform's own page.
import type { ScreenName } from '../names.ts';

/** The paths of the platform's website whose content a screen shows itself, one for each view of the screen. */
export interface ScreenPaths {
  /** The path that the screen shows at first, unless a link leads to another one. */
  home: string;
  /** ":section" stands for any one part: "/audiences/:section" matches "/audiences/lists". */
  routes: string[];
}

/** These paths, and all paths below them, open the start of a screen. */
const APP_SCREENS: [path: string, screen: ScreenName][] = [
  ['/core', 'core'],
  ['/agents-live', 'team'],
  ['/workroom', 'workroom'],
  ['/billing', 'plan'],
  ['/upgrade', 'upgrade'],
  ['/global-secrets', 'keys'],
  ['/content', 'social'],
  ['/brain', 'brain'],
  ['/creative-generator', 'graphics'],
  ['/design', 'design'],
  ['/video-studio', 'video'],
  ['/avatars', 'avatars'],
  ['/contracts', 'contracts'],
  ['/voice-studio', 'voice'],
  ['/studio', 'studio'],
  ['/connections', 'channels'],
  ['/agent-permissions', 'agent_perms'],
  ['/agent-webhooks', 'webhooks'],
  ['/api-keys', 'api_keys'],
  ['/mcp', 'mcp'],
  ['/workspace', 'workspace'],
  ['/profile', 'profile'],
  ['/systems', 'systems'],
  ['/app-hub', 'app_hub'],
  ['/ideas', 'ideas'],
  ['/gallery', 'gallery'],
  ['/voice', 'voice_talk'],
  ['/help', 'help'],
  ['/feature-request', 'feature_request'],
];

/** The paths of the website's start page, which the app's main window replaces. */
const HOME = ['', '/dashboard', '/home'];

/** `path` without its query, its fragment and its last slash. */
const bare = (path: string) => path.replace(/[?#].*/s, '').replace(/\/$/, '');

/** Whether the screen draws this path itself. */
export function drawsPath({ routes }: ScreenPaths, path: string): boolean {
  const given = bare(path).split('/');
  return routes.some((route) => {
    const wanted = route.split('/');
    return (
      wanted.length === given.length &&
      wanted.every((part, at) => (part[0] === ':' ? !!given[at] : part === given[at]))
    );
  });
}

/** Where a path leads. "nowhere" means the website's start page: the app's main window replaces that page. */
export type Way = { screen: ScreenName; path?: string } | 'nowhere' | 'platform page';

/** `rows` are the screens that the owner can open. */
export function wayOf(path: string, rows: [ScreenName, { paths?: ScreenPaths }][]): Way {
  const wanted = bare(path);
  if (HOME.includes(wanted)) return 'nowhere';
  const drawing = rows.find(([, { paths }]) => paths && drawsPath(paths, path));
  if (drawing) return { screen: drawing[0], path };
  const screen = APP_SCREENS.find(([start]) => wanted === start || wanted.startsWith(`${start}/`))?.[1];
  return screen && rows.some(([name]) => name === screen) ? { screen } : 'platform page';
}
