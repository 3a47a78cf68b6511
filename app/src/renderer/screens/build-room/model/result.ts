// The results of the builder (the build room's agent) as things to open: images, videos, apps, pages of the platform,
// other links.
import { sitePageAt, liesAt, type SitePage } from '../../site-pages.ts';
import { t } from '../words.ts';
import { artifactLink, artifactTitle } from './artifact.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { buildState, buildView, jobDetail, type BuildView, type WorkCard } from './work-cards.ts';

type ResultKind = 'image' | 'video' | 'audio' | 'pdf' | 'link' | 'product' | 'campaign_draft';

export interface Result {
  /** The absolute address, which identifies the result. */
  url: string;
  title: string;
  kind: ResultKind;
  /** The address where the result is edited. */
  editorUrl: string;
  /** Path and query on the platform; empty for an address elsewhere. */
  path: string;
  editorPath: string;
  /** The page of the platform that the result belongs to, if one of our screens can show that page. */
  page?: SitePage;
  appId?: string;
  draftId?: string;
  /** The key under which the result's review is stored: the address without tracking parameters and fragment. */
  key: string;
}

const MEDIA: [RegExp, ResultKind][] = [
  [/\.(png|jpe?g|webp|gif)$/i, 'image'],
  [/\.(mp4|webm)$/i, 'video'],
  [/\.(mp3|wav|ogg|m4a)$/i, 'audio'],
  [/\.pdf$/i, 'pdf'],
];

const PRODUCTS =
  '/contracts /agents /connections /avatars /audiences /creative-generator /video-studio /voice-studio /my-apps /brain /content /credit-usage /flows /agent-screens'.split(
    ' ',
  );

const APP = /^\/apps\/([\w-]+)\/(editor|preview)(\/.*)?$/;
const STUDIO_APP = /^\/studio\/(app_[\w-]+)\/?$/;

/** Query parameters that tell one result from another, and so are part of a result's `key`. */
const KEY_NAMES = [
  'draft',
  'workspace',
  'document',
  'contract',
  'template',
  'agent',
  'conv',
  'conversation',
  'id',
];

/** Undefined unless `given` is a web address or a path on the platform. `origin` is the platform's origin. */
function resultAt(origin: string, given: string, title = ''): Result | undefined {
  if (!given || /[\0-\x1f\\]/.test(given) || given.startsWith('//') || !URL.canParse(given, origin))
    return undefined;
  let at = new URL(given, origin);
  if (!/^https?:$/.test(at.protocol) || at.username || at.password) return undefined;
  const isOwn = at.origin === origin;
  const { pathname } = at;
  const pathOf = ({ origin: of, pathname: path, search }: URL) => (of === origin ? path + search : '');
  let kind: ResultKind = MEDIA.find(([ending]) => ending.test(pathname))?.[1] ?? 'link';
  let editor = at;
  let appId: string | undefined;
  let draftId: string | undefined;

  if (isOwn) {
    if (PRODUCTS.some((start) => liesAt(start, pathname))) kind = 'product';
    const draft = at.searchParams.get('draft') ?? '';
    if (pathname === '/audiences/campaigns' && /^acd_[\da-f]{32}$/.test(draft)) {
      kind = 'campaign_draft';
      draftId = draft;
    }
    const [, ofApp, place, rest = ''] = APP.exec(pathname) ?? [];
    appId = ofApp ?? STUDIO_APP.exec(pathname)?.[1];
    if (appId) {
      kind = 'product';
      at = new URL(`/apps/${appId}/preview${place === 'preview' ? rest : ''}`, origin);
      editor = new URL(`/apps/${appId}/editor`, origin);
    }
  }
  return {
    url: at.href,
    title,
    kind,
    editorUrl: editor.href,
    path: pathOf(at),
    editorPath: pathOf(editor),
    page: isOwn ? sitePageAt(at.pathname) : undefined,
    appId,
    draftId,
    key: keyOf(at),
  };
}

function keyOf({ origin, pathname, searchParams }: URL) {
  const kept = KEY_NAMES.flatMap((name) => {
    const value = searchParams.get(name) ?? '';
    return /^[\w-]{1,160}$/.test(value) ? [`${name}=${value}`] : [];
  });
  return origin + pathname + (kept.length ? `?${kept.join('&')}` : '');
}

const isPreview = ({ url }: Result) => /\/apps\/[^/]+\/preview(\/|$)/.test(new URL(url).pathname);

const KIND_WORDS = {
  image: 'cr_wr_kind_image',
  video: 'cr_wr_kind_video',
  audio: 'cr_wr_kind_audio',
  product: 'cr_wr_kind_product',
  campaign_draft: 'cr_wr_kind_campaign',
  link: 'cr_wr_kind_link',
} as const;

export const kindWord = (kind: ResultKind) => (kind === 'pdf' ? 'PDF' : t(KIND_WORDS[kind]));

export function nameOf(result: Result, otherwise = ''): string {
  if (result.page) return t(result.page.title);
  if (isPreview(result)) return t('cr_wr_app_preview');
  if (!['link', 'product'].includes(result.kind)) return kindWord(result.kind);
  return otherwise || result.title;
}

interface Made {
  card: WorkCard;
  result?: Result;
}

export type ResultReader = ReturnType<typeof resultReader>;

/** `origin` is the platform's origin. */
export function resultReader(origin: string) {
  /** Cards are replaced, never modified, so results can be remembered by card. */
  const known = new WeakMap<WorkCard, Made>();
  return {
    at: (address: string, title: string) => resultAt(origin, address, title),
    of(card: WorkCard): Made {
      const link = artifactLink(card.artifact) || card.deepLink;
      const title = artifactTitle(card.artifact) || card.title;
      const made = known.get(card) ?? { card, result: resultAt(origin, link, title) };
      known.set(card, made);
      return made;
    },
  };
}

export interface ListedResult {
  result: Result;
  /** The card of the work that made the result; undefined for a result without a card. */
  card?: WorkCard;
}

/** Lists each address once. `cards` are the cards on display, `further` the conversation's other results. */
export function listResults(cards: Made[], further: Result[]): ListedResult[] {
  const all = new Map<string, ListedResult>();
  for (const { card, result } of cards) {
    if (!result || all.has(result.url)) continue;
    const title = artifactTitle(card.artifact) || buildView(card)?.tab || nameOf(result, card.title);
    all.set(result.url, { card, result: { ...result, title } });
  }
  for (const result of further) if (!all.has(result.url)) all.set(result.url, { result });
  return [...all.values()];
}

/** The cards of the jobs that made a result, the latest last. */
const jobsFor = ({ url }: Result, made: Made[]) =>
  made
    .filter(({ card, result }) => card.childJobId && result?.url === url)
    .map(({ card }) => card)
    .sort((one, other) => serverMs(one.updatedAt) - serverMs(other.updatedAt));

/** The id of an app's last completed build. A new build has to be reviewed again. */
export const revisionOf = (result: Result, made: Made[]) =>
  (isPreview(result) && jobsFor(result, made).findLast(({ status }) => status === 'completed')?.childJobId) ||
  '';

export interface Build {
  state: BuildView['state'];
  progress: number;
  detail: string;
  capabilityId: string;
  status: string;
}

/** The latest build of a result. */
export function buildOf(result: Result, made: Made[]): Build | undefined {
  const card = result.kind === 'product' ? jobsFor(result, made).at(-1) : undefined;
  if (!card) return undefined;
  const { capabilityId, status } = card;
  return {
    state: buildState(card),
    progress: card.progress ?? 0,
    detail: jobDetail(card),
    capabilityId,
    status,
  };
}

export interface Receipt {
  runId: string;
  jobId: string;
  status: string;
  updatedAt: string;
}

/** The runs and jobs that made a result. */
export function receiptsOf({ key }: Result, made: Made[]): Receipt[] {
  const all = new Map<string, Receipt>();
  for (const { card, result } of made) {
    const { runId, childJobId: jobId, status, updatedAt } = card;
    const id = JSON.stringify([runId, jobId, status]);
    if (result?.key !== key || !(runId || jobId) || all.has(id)) continue;
    all.set(id, { runId, jobId, status: status || 'unknown', updatedAt });
  }
  return [...all.values()];
}
