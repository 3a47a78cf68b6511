// Reads the platform's records for the social hub: content (items) with its versions and posts, and settings.
import { asList, asNumber, asRecord, asText, listIn, textList } from '../host/index.ts';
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
    id: asText(item.id),
    title: asText(item.title),
    kind: oneOf(KINDS, item.kind, 'video'),
    stage: asText(item.stage),
    business: asText(item.business_id) || 'default',
    platforms: textList(item.platforms),
    rating: Math.min(5, Math.max(0, Math.round(asNumber(item.rating)))),
    brief: asText(item.brief),
    messages: textList(item.messages),
    tags: textList(item.tags),
    style: asText(item.style_id),
    holder: asText(item.holder),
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
    id: asText(version.id),
    number: asNumber(version.number),
    state: asText(version.state),
    created: asText(version.created_at),
    isPicture: asText(version.media_type).startsWith('image/'),
    media: asText(version.media_url),
    poster: asText(version.poster_url),
    seconds: asNumber(version.duration_s),
    width: asNumber(version.width),
    height: asNumber(version.height),
    source: asText(version.source),
    note: asText(version.note),
    filename: asText(version.filename),
    error: asText(version.error),
  };
}

export type ReviewComment = ReturnType<typeof readComment>;
function readComment(entry: unknown) {
  const comment = asRecord(entry);
  return {
    id: asText(comment.id),
    version: asText(comment.version_id),
    versionNumber: asNumber(comment.version_number),
    seconds: numberOrNull(comment.t_seconds),
    body: asText(comment.body),
    isClaudes: comment.author === 'claude',
    reply: asText(comment.reply),
    status: oneOf(['open', 'addressed', 'resolved'] as const, comment.status, 'open'),
    addressedIn: asNumber(comment.addressed_version_number),
  };
}

export type CopyRow = ReturnType<typeof readCopy>;
function readCopy(entry: unknown) {
  const copy = asRecord(entry);
  return {
    platform: asText(copy.platform),
    hook: asText(copy.hook),
    caption: asText(copy.caption),
    cta: asText(copy.cta),
    hashtags: textList(copy.hashtags),
    link: asText(copy.link),
    updated: asText(copy.updated_at),
  };
}

/** A planned or published post on one network. */
export type Post = ReturnType<typeof readPost>;
function readPost(entry: unknown) {
  const post = asRecord(entry);
  return {
    id: asText(post.id),
    platform: asText(post.platform),
    /** The id of the post's account. An empty text stands for the network's first account. */
    account: asText(post.account_id),
    format: asText(post.format),
    at: asText(post.scheduled_at),
    status: asText(post.status),
    error: asText(post.error),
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
  const account = asRecord(entry);
  return {
    display_name: asText(account.display_name),
    username: asText(account.username),
    platform: asText(account.platform),
    avatar_url: asText(account.avatar_url),
  };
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
    title: asText(post.title),
    business: asText(post.business_id) || 'default',
    platform: asText(post.platform),
    poster: asText(post.poster_url),
    published: asText(post.published_at),
    address: asText(post.post_url),
    window: asText(post.window),
    views: numberOrNull(numbers.views) ?? numberOrNull(numbers.reach) ?? numberOrNull(numbers.impressions),
    likes: numberOrNull(numbers.likes),
    comments: numberOrNull(numbers.comments),
    saves: numberOrNull(numbers.saves),
    shares: numberOrNull(numbers.shares),
    verdict: asText(post.verdict),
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
    id: asText(rule.id),
    body: asText(rule.body),
    status: asText(rule.status),
    polarity: asText(rule.polarity),
    topic: asText(rule.topic),
    origin: asText(rule.origin),
    strength: asNumber(rule.strength),
    contradictions: asNumber(rule.contradictions),
    scope: asText(rule.scope),
    business: asText(rule.business_id),
    platform: asText(rule.platform),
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
    id: asText(style.id),
    name: asText(style.name),
    description: asText(style.description),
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
    type: asText(action.type),
    isOk: action.ok !== false,
    error: asText(action.error),
    item: asText(action.item_id),
    title: asText(action.item_title),
    seconds: numberOrNull(action.t_seconds),
    body: asText(action.body),
    effect: asText(action.effect),
    stage: asText(action.stage),
    name: asText(action.name),
    version: asText(action.version_number),
    platform: asText(action.platform),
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
    id: asText(message.id),
    role: asText(message.role),
    body: asText(message.body),
    state: asText(message.state),
    kind: asText(message.kind),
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
