/** The routes and headers that are allowed for screens that make things, such as videos, contracts or apps. */
import { checkedPath } from '../shared/platform-path.ts';
import { METHODS, sentMethod, type HeaderValues, type Method } from '../shared/records/screen.ts';
import { headersNamed, refusal } from './request-rules.ts';

const id = '[\\w.:-]+';
/** What may follow a route: nothing, or more after a "/", so that "/api/apps" doesn't allow "/api/apps2". */
const tail = '(/[\\w.:@%-]+)*/?';

const row = (methods: readonly Method[], pattern: string) => ({
  methods,
  pattern: new RegExp(`^${pattern}$`),
});

const ALLOW = [
  row(METHODS, `/api/contracts${tail}`),
  // graphics and slideshows
  row(METHODS, `/api/creative-generator${tail}`),
  row(METHODS, `/api/slideshow-automations${tail}`),
  row(['GET'], '/api/templates/?'),
  row(['GET'], `/api/uploads${tail}`),
  // video and its publishing, avatars, voices
  row(METHODS, `/api/video-studio${tail}`),
  row(['POST'], '/api/video-generation/waitlist'),
  row(METHODS, `/api/connections/zernio-tiktok${tail}`),
  row(METHODS, `/api/connections/zernio${tail}`),
  row(METHODS, `/api/avatars${tail}`),
  row(METHODS, `/api/voice-studio${tail}`),
  // the screen “App builder”
  row(METHODS, `/api/generate${tail}`),
  row(METHODS, '/api/session'),
  row(METHODS, `/api/appfiles${tail}`),
  row(METHODS, `/api/snapshots${tail}`),
  row(['POST'], `/api/revert/${id}`),
  row(['POST'], `/api/revert-undo/${id}`),
  row(['POST'], '/api/media-assets/upload'),
  row(METHODS, `/api/apps${tail}`),
  row(METHODS, `/api/app-settings${tail}`),
  row(METHODS, `/api/action${tail}`),
  row(['POST'], '/api/bug-fix/request-token'),
  // the screen “Build room”
  row(METHODS, `/api/tandrel${tail}`),
  row(['GET'], '/api/workroom/access'),
  row(['POST'], `/api/agents/${id}/runs/${id}/cancel`),
  row(['GET'], '/api/auth/me'),
];

/** The id of the app that is being built, and an id by which the platform recognises a repeated request. */
const HEADERS = ['x-app-id', 'x-generation-request-id'];

/** Returns the method if it is allowed for this path, and throws otherwise. Ignores the query. */
export function allowedMethod(wanted: string, path: string): Method {
  const [bare = ''] = String(path ?? '').split('?', 1);
  const method = METHODS.find((known) => known === wanted);
  const sent = sentMethod(wanted) as Method;
  const isListed =
    method && ALLOW.some(({ methods, pattern }) => methods.includes(sent) && pattern.test(bare));
  if (!isListed || !checkedPath(bare)) throw refusal(`screen path not allowed: ${wanted} ${bare}`, 403);
  return method;
}

export function cleanHeaders(headers: HeaderValues | undefined): HeaderValues {
  return Object.fromEntries(
    headersNamed(HEADERS, headers).filter(([, value]) => /^[\w.:-]{1,120}$/.test(value)),
  );
}
