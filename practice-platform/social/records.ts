// One business's social hub: its records, who has to act on an item (a piece of content, such as a video), and its
// review rounds.
import { randomUUID } from 'node:crypto';
import { timeNow } from '../server/routes.ts';

export type Kind = 'video' | 'image' | 'carousel' | 'text';
export type Stage =
  'idea' | 'production' | 'review' | 'approved' | 'scheduled' | 'published' | 'measured' | 'archived';

export interface Version {
  id: string;
  number: number;
  state: 'ready' | 'failed' | 'uploading' | 'processing';
  created_at: string;
  media_type: string;
  media_url: string;
  poster_url: string;
  duration_s: number | null;
  width: number | null;
  height: number | null;
  source: 'ui' | 'mcp';
  note: string;
  filename: string;
  error: string;
}

export interface Comment {
  id: string;
  version_id: string;
  version_number: number;
  t_seconds: number | null;
  body: string;
  author: 'owner' | 'claude';
  reply: string;
  status: 'open' | 'addressed' | 'resolved';
  addressed_version_number: number | null;
  created_at: string;
}

interface Copy {
  platform: string;
  hook: string;
  caption: string;
  cta: string;
  hashtags: string[];
  link: string;
  updated_at: string;
}

/** A post of an item on one network: planned in the calendar, later with its results. */
export interface Post {
  id: string;
  item_id: string;
  platform: string;
  format: 'post' | 'story' | 'reel';
  scheduled_at: string;
  status: 'planned' | 'publishing' | 'published' | 'failed' | 'cancelled';
  error: string;
  /** If empty, the network's first account is used. */
  account_id: string;
  post_url: string;
  published_at: string;
  attempts_log: { at: string; outcome: string; error: string }[];
  /** How long after publishing `metrics` were read. Empty if they weren't read yet. */
  window: '' | '1h' | '24h' | '7d';
  metrics: Record<string, number>;
}

export interface Item {
  id: string;
  title: string;
  kind: Kind;
  stage: Stage;
  business_id: string;
  platforms: string[];
  brief: string;
  messages: string[];
  tags: string[];
  rating: number;
  style_id: string;
  approved_version_id: string;
  slides: string[];
  versions: Version[];
  comments: Comment[];
  copy: Copy[];
  created_at: string;
  updated_at: string;
}

export interface Rule {
  id: string;
  body: string;
  status: 'proposed' | 'active' | 'retired';
  polarity: 'do' | 'avoid';
  topic: string;
  origin: string;
  strength: number;
  contradictions: number;
  scope: 'account' | 'business' | 'channel' | 'style';
  business_id: string;
  platform: string;
  style_id: string;
  updated_at: string;
  evidence: Evidence[];
}

interface Evidence {
  effect: string;
  source_type: string;
  created_at: string;
  item_id?: string;
  item_title?: string;
  version_number?: number;
  t_seconds?: number | null;
  excerpt?: string;
}

interface Style {
  id: string;
  name: string;
  description: string;
  business_id: string;
}

export interface Message {
  id: string;
  business_id: string;
  role: 'owner' | 'assistant' | 'producer' | 'system';
  body: string;
  state: 'done' | 'pending' | 'answering' | 'failed';
  kind?: string;
  facts?: Record<string, unknown>;
  item_id: string | null;
  attachments: { file_id: string; name: string }[];
  actions: Record<string, unknown>[];
  created_at: string;
  updated_at: string;
}

export interface Hub {
  businesses: { id: string; name: string }[];
  items: Item[];
  posts: Post[];
  rules: Rule[];
  styles: Style[];
  messages: Message[];
  settings: { timezone: string; autopublish: boolean; since?: number };
  /** Comments on published posts. */
  comments: AudienceComment[];
  conversations: Conversation[];
  autoReplies: AutoReply[];
  guides: Guide[];
  deliveries: Delivery[];
  updates: { published: boolean; failed: boolean };
}

/** Somebody's comment on a post. Which fields it has depends on the network. */
export interface AudienceComment {
  id: string;
  slot_id: string;
  item_id?: string;
  platform: string;
  text: string;
  created_at: string;
  [fact: string]: unknown;
}

interface Conversation {
  id: string;
  messages: Record<string, unknown>[];
  [fact: string]: unknown;
}

export interface AutoReply {
  id: string;
  match: string;
  keywords: string[];
  item_id: string;
  platform: string;
  action: string;
  reply_text: string;
  dm_text: string;
  active: boolean;
  replies_sent: number;
}

/** People who comment this keyword on an item get the link. */
interface Guide {
  item_id: string;
  keyword: string;
  guide_url: string;
  guide_title: string;
  active: boolean;
}

interface Delivery {
  item_id: string;
  keyword: string;
  commented_at: string;
  sent_at?: string;
  commenter_username?: string;
  commenter_id?: string;
  comment_text: string;
  status: string;
  reason?: string;
}

export const emptyHub = (): Hub => ({
  businesses: [{ id: 'default', name: '' }],
  items: [],
  posts: [],
  rules: [],
  styles: [],
  messages: [],
  settings: { timezone: 'UTC', autopublish: false },
  comments: [],
  conversations: [],
  autoReplies: [],
  guides: [],
  deliveries: [],
  updates: { published: false, failed: false },
});

export function newItem(given: Partial<Item> & { title: string }): Item {
  const now = timeNow();
  return {
    id: `item-${randomUUID()}`,
    kind: 'video',
    stage: 'idea',
    business_id: 'default',
    platforms: [],
    brief: '',
    messages: [],
    tags: [],
    rating: 0,
    style_id: '',
    approved_version_id: '',
    slides: [],
    versions: [],
    comments: [],
    copy: [],
    created_at: now,
    updated_at: now,
    ...given,
  };
}

export const newRule = (given: Partial<Rule> & { body: string }): Rule => ({
  id: `rule-${randomUUID()}`,
  status: 'active',
  polarity: 'do',
  topic: 'other',
  origin: 'owner',
  strength: 1,
  contradictions: 0,
  scope: given.style_id ? 'style' : given.platform ? 'channel' : given.business_id ? 'business' : 'account',
  business_id: '',
  platform: '',
  style_id: '',
  updated_at: timeNow(),
  evidence: [{ effect: 'created', source_type: given.origin ?? 'owner', created_at: timeNow() }],
  ...given,
});

export const readyVersions = ({ versions }: Item) => versions.filter(({ state }) => state === 'ready');
export const currentVersion = (item: Item) => readyVersions(item).at(-1);

const countOf = ({ comments }: Item, wanted: Comment['status']) =>
  comments.filter(({ status }) => status === wanted).length;

function holderOf(item: Item): string {
  const { stage } = item;
  if (stage === 'idea' || stage === 'archived') return stage;
  if (['scheduled', 'published', 'measured'].includes(stage)) return 'done';
  if (stage === 'approved') return 'ready';
  return stage === 'production' || countOf(item, 'open') ? 'producer' : 'owner';
}

/** An item as the platform sends it: with the numbers of its versions and comments, but without these themselves. */
export function itemRecord(item: Item) {
  const { versions, comments, copy, ...fields } = item;
  const current = currentVersion(item);
  return {
    ...fields,
    holder: holderOf(item),
    open_comments: countOf(item, 'open'),
    addressed_comments: countOf(item, 'addressed'),
    version_count: versions.length,
    current_version_id: current?.id ?? '',
    current_version: current
      ? { number: current.number, poster_url: current.poster_url, duration_s: current.duration_s }
      : null,
  };
}

export const roundsOf = (item: Item) =>
  item.versions.map(({ id, number, source, created_at, note }) => {
    const own = item.comments.filter(({ version_id }) => version_id === id);
    return {
      number,
      version_id: id,
      source,
      created_at,
      note,
      fixed_here: item.comments.filter((one) => one.addressed_version_number === number).length,
      comments: own.filter(({ author }) => author === 'owner').length,
      open: own.filter(({ status }) => status === 'open').length,
      approved: item.approved_version_id === id,
    };
  });

/** Adds a version with all that follows: a carousel gets a last slide, and the item waits for the owner. */
export function addVersion(item: Item, given: Partial<Version> & Pick<Version, 'media_type' | 'media_url'>) {
  const version: Version = {
    id: `version-${randomUUID()}`,
    number: Math.max(0, ...item.versions.map(({ number }) => number)) + 1,
    state: 'ready',
    created_at: timeNow(),
    poster_url: '',
    duration_s: null,
    width: null,
    height: null,
    source: 'ui',
    note: '',
    filename: '',
    error: '',
    ...given,
  };
  item.versions.push(version);
  if (version.state === 'ready') takeIn(item, version);
  return version;
}

export function takeIn(item: Item, version: Version) {
  if (item.kind === 'carousel' && item.slides.length) item.slides.push(version.id);
  if (['idea', 'production', 'approved'].includes(item.stage)) item.stage = 'review';
  touch(item);
}

export const touch = (thing: { updated_at: string }) => void (thing.updated_at = timeNow());
