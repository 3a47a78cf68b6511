// Reads the platform's records for the social hub: content (items) with its versions and posts, and settings.
import { asList, asNumber, asRecord, asText, listIn, textList, texts } from '../host/index.ts';
import type { SocialAccount } from '../kits/social/index.ts';
import { readUpdates, type Updates } from './audience-records.ts';

export const KINDS = ['video', 'image', 'carousel', 'text'] as const;
export type Kind = (typeof KINDS)[number];

const OUT = ['scheduled', 'published', 'measured'];
/** Whether posts of an item are planned or published. */
export const isOut = (stage: string) => OUT.includes(stage);
/** Whether an item is approved, or further. */
export const isPastReview = (stage: string) => stage === 'approved' || isOut(stage);

const oneOf = <Known extends string>(known: readonly Known[], value: unknown, usual: Known): Known =>
  known.find((one) => one === value) ?? usual;
/** A number, also 0; null for anything else. */
export const numberOrNull = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;

/** A piece of content, such as a video, from the first idea on. It can be published in several posts. */
export type Item = ReturnType<typeof readItem>;
export function readItem(entry: unknown) {
  const item = asRecord(entry);
  const current = item.current_version ? asRecord(item.current_version) : undefined;
  return {
    ...texts(item, 'id', 'title', 'stage', 'brief', 'holder'),
    kind: oneOf(KINDS, item.kind, 'video'),
    business: asText(item.business_id) || 'default',
    platforms: textList(item.platforms),
    rating: Math.min(5, Math.max(0, Math.round(asNumber(item.rating)))),
    messages: textList(item.messages),
    tags: textList(item.tags),
    style: asText(item.style_id),
    openComments: asNumber(item.open_comments),
    addressedComments: asNumber(item.addressed_comments),
    versionCount: asNumber(item.version_count),
    currentVersion: asText(item.current_version_id),
    approvedVersion: asText(item.approved_version_id),
    slides: textList(item.slides),
    cover: current && {
      number: asNumber(current.number),
      poster: asText(current.poster_url),
      seconds: asNumber(current.duration_s),
    },
    updated: asText(item.updated_at),
  };
}

export type Version = ReturnType<typeof readVersion>;
function readVersion(entry: unknown) {
  const version = asRecord(entry);
  return {
    ...texts(version, 'id', 'state', 'source', 'note', 'filename', 'error'),
    number: asNumber(version.number),
    created: asText(version.created_at),
    isPicture: asText(version.media_type).startsWith('image/'),
    media: asText(version.media_url),
    poster: asText(version.poster_url),
    seconds: asNumber(version.duration_s),
    width: asNumber(version.width),
    height: asNumber(version.height),
  };
}

export type ReviewComment = ReturnType<typeof readComment>;
function readComment(entry: unknown) {
  const comment = asRecord(entry);
  return {
    ...texts(comment, 'id', 'body', 'reply'),
    version: asText(comment.version_id),
    versionNumber: asNumber(comment.version_number),
    seconds: numberOrNull(comment.t_seconds),
    isClaudes: comment.author === 'claude',
    status: oneOf(['open', 'addressed', 'resolved'] as const, comment.status, 'open'),
    addressedIn: asNumber(comment.addressed_version_number),
  };
}

export type CopyRow = ReturnType<typeof readCopy>;
function readCopy(entry: unknown) {
  const copy = asRecord(entry);
  return {
    ...texts(copy, 'platform', 'hook', 'caption', 'cta', 'link'),
    hashtags: textList(copy.hashtags),
    updated: asText(copy.updated_at),
  };
}

/** A planned or published post on one network. */
export type Post = ReturnType<typeof readPost>;
function readPost(entry: unknown) {
  const post = asRecord(entry);
  return {
    ...texts(post, 'id', 'platform', 'format', 'status', 'error'),
    /** The id of the post's account. An empty text stands for the network's first account. */
    account: asText(post.account_id),
    at: asText(post.scheduled_at),
  };
}

export type Round = ReturnType<typeof readRound>;
function readRound(entry: unknown) {
  const round = asRecord(entry);
  return {
    id: asText(round.version_id),
    number: asNumber(round.number),
    source: asText(round.source),
    created: asText(round.created_at),
    note: asText(round.note),
    fixed: asNumber(round.fixed_here),
    comments: asNumber(round.comments),
    open: asNumber(round.open),
    isApproved: round.approved === true,
  };
}

export type ItemDetail = ReturnType<typeof readDetail>;
export function readDetail(answer: unknown) {
  const { item, versions, comments, copy, slots, rounds } = asRecord(answer);
  return {
    item: readItem(item),
    versions: asList(versions).map(readVersion),
    comments: asList(comments).map(readComment),
    copy: asList(copy).map(readCopy),
    posts: asList(slots).map(readPost),
    rounds: asList(rounds).map(readRound),
  };
}

export const readPreview = (answer: unknown) => {
  const { caption, kind, approved, account, version } = asRecord(answer);
  return {
    caption: asText(caption),
    kind: oneOf(KINDS, kind, 'video'),
    isApproved: approved === true,
    account: account ? readAccount(account) : undefined,
    version: version ? readVersion(version) : undefined,
  };
};

export function readAccount(entry: unknown): SocialAccount {
  return texts(entry, 'display_name', 'username', 'platform', 'avatar_url');
}

export interface Business {
  id: string;
  label: string;
  color: string;
  count: number | undefined;
}

export interface Settings {
  timezone: string;
  autopublish: boolean;
  /** Which notifications the owner gets by WhatsApp. Only used when the separate call that reads them fails. */
  notify?: Updates;
}

export const readSettings = (answer: unknown): Settings => {
  const { timezone, autopublish, notify } = asRecord(answer);
  return {
    timezone: asText(timezone),
    autopublish: autopublish === true,
    ...(!!notify && { notify: readUpdates(notify) }),
  };
};

export type UploadOutcome = ReturnType<typeof readOutcome>;
/** The result of an upload, or of an import from a link. */
export function readOutcome(answer: unknown) {
  const { state, version, filename } = asRecord(answer);
  const made = readVersion(version);
  return { state: asText(state), filename: asText(filename), version: made };
}

export type LibraryEntry = ReturnType<typeof readEntry>;
function readEntry(entry: unknown) {
  const post = asRecord(entry);
  const numbers = asRecord(post.metrics);
  const factor = asText(post.vs_median);
  return {
    id: [post.item_id, post.platform, post.published_at].map(asText).join('|'),
    item: asText(post.item_id),
    ...texts(post, 'title', 'platform', 'window', 'verdict'),
    business: asText(post.business_id) || 'default',
    poster: asText(post.poster_url),
    published: asText(post.published_at),
    address: asText(post.post_url),
    views: numberOrNull(numbers.views) ?? numberOrNull(numbers.reach) ?? numberOrNull(numbers.impressions),
    likes: numberOrNull(numbers.likes),
    comments: numberOrNull(numbers.comments),
    saves: numberOrNull(numbers.saves),
    shares: numberOrNull(numbers.shares),
    vsMedian: factor ? asNumber(factor) : null,
  };
}
export const readEntries = (answer: unknown) => listIn(answer, 'entries').map(readEntry);

const readBest = (entry: unknown, name: string) => {
  const best = asRecord(entry);
  return entry
    ? { name: asText(best[name]), posts: asNumber(best.posts), score: numberOrNull(best.median_score) }
    : undefined;
};
const readRanked = (entry: unknown) => {
  const { item_id, title, score } = asRecord(entry);
  return { item: asText(item_id), title: asText(title), score: numberOrNull(score) };
};

export type InsightGroup = ReturnType<typeof readGroup>;
function readGroup(entry: unknown) {
  const group = asRecord(entry);
  return {
    business: asText(group.business_id) || 'default',
    platform: asText(group.platform),
    posts: asNumber(group.posts),
    isMissing: !!group.missing,
    bestWindow: readBest(group.best_window, 'window'),
    worstWindow: readBest(group.worst_window, 'window'),
    bestLength: readBest(group.best_length, 'length'),
    worstLength: readBest(group.worst_length, 'length'),
    top: asList(group.top).map(readRanked),
    bottom: asList(group.bottom).map(readRanked),
  };
}
export const readGroups = (answer: unknown) => listIn(answer, 'groups').map(readGroup);

export type Rule = ReturnType<typeof readRule>;
function readRule(entry: unknown) {
  const rule = asRecord(entry);
  return {
    ...texts(rule, 'id', 'body', 'status', 'polarity', 'topic', 'origin', 'scope', 'platform'),
    strength: asNumber(rule.strength),
    contradictions: asNumber(rule.contradictions),
    business: asText(rule.business_id),
    style: asText(rule.style_id),
    updated: asText(rule.updated_at),
  };
}

export type Evidence = ReturnType<typeof readEvidence>;
export function readEvidence(entry: unknown) {
  const one = asRecord(entry);
  return {
    effect: asText(one.effect),
    source: asText(one.source_type),
    created: asText(one.created_at),
    item: asText(one.item_id),
    title: asText(one.item_title),
    version: asText(one.version_number),
    seconds: numberOrNull(one.t_seconds),
    excerpt: asText(one.excerpt),
  };
}

export type Style = ReturnType<typeof readStyle>;
export function readStyle(entry: unknown) {
  const style = asRecord(entry);
  return {
    ...texts(style, 'id', 'name', 'description'),
    business: asText(style.business_id) || 'default',
    items: asNumber(style.item_count),
  };
}

export type Brain = ReturnType<typeof readBrain>;
export const readBrain = (answer: unknown) => ({
  rules: listIn(answer, 'rules').map(readRule),
  styles: asList(asRecord(answer).styles).map(readStyle),
  learning: asNumber(asRecord(answer).learning_pending),
});

export const readItemBrain = (answer: unknown) => ({
  rules: asList(asRecord(answer).rules).map(readRule),
  learned: asList(asRecord(answer).learned).map((entry) => {
    const { effect, t_seconds, body } = asRecord(entry);
    return { effect: asText(effect), seconds: numberOrNull(t_seconds), body: asText(body) };
  }),
});

export type ChatAction = ReturnType<typeof readAction>;
function readAction(entry: unknown) {
  const action = asRecord(entry);
  return {
    ...texts(action, 'type', 'error', 'body', 'effect', 'stage', 'name', 'platform'),
    isOk: action.ok !== false,
    item: asText(action.item_id),
    title: asText(action.item_title),
    seconds: numberOrNull(action.t_seconds),
    version: asText(action.version_number),
    at: asText(action.scheduled_at),
    state: asText(action.state) || 'open',
  };
}

export type ChatMessage = ReturnType<typeof readMessage>;
export function readMessage(entry: unknown) {
  const message = asRecord(entry);
  const facts = asRecord(message.facts);
  const attached = asList(message.attachments).length ? message.attachments : facts.attachments;
  return {
    ...texts(message, 'id', 'role', 'body', 'state', 'kind'),
    facts: {
      title: asText(facts.title),
      number: asText(facts.number),
      count: asText(facts.count),
      source: asText(facts.source),
    },
    item: asText(message.item_id),
    attachments: asList(attached).map(
      (file) => asText(asRecord(file).name) || asText(asRecord(file).file_id),
    ),
    actions: asList(message.actions).map(readAction),
    created: asText(message.created_at),
    updated: asText(message.updated_at),
  };
}
