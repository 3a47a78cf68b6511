// All calls of this screen to the platform.
import { route } from '../../../shared/platform-path.ts';
import { toLocalInput } from '../../../shared/zoned-time.ts';
import { copiesIn, endCopies } from '../../controls/working-copy.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { qv2 } from '../../shared/qv2.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import { asRecord, asText, listIn, type ScreenContext } from '../host/index.ts';
import {
  readBrain,
  readDetail,
  readEntries,
  readEvidence,
  readGroups,
  readItem,
  readItemBrain,
  readMessage,
  readOutcome,
  readPreview,
  readSettings,
  readStyle,
  type ChatMessage,
  type CopyRow,
  type ItemDetail,
  type Post,
  type ReviewComment,
  type Settings,
} from './records.ts';
import {
  readAutoReplies,
  readComments,
  readConversations,
  readGuides,
  readMessages,
  readUpdates,
  type AudienceComment,
  type AutoReply,
  type Conversation,
  type Message,
} from './audience-records.ts';
import {
  isOpen,
  readAccounts,
  readAccountSlots,
  readPostDetails,
  readProblems,
  readSavedSlot,
  readSlot,
  readSuggestion,
  type Slot,
} from './post-records.ts';

/** Where and when a post is published. Fields that are left out stay as they are. */
export interface Plan {
  scheduled_at: string;
  platform?: string;
  /** An empty text stands for the network's first account. */
  account_id?: string;
  format?: string;
}

const isPlannedAs =
  ({ scheduled_at, platform, account_id }: Plan) =>
  ({ at, account, status, ...post }: Post) =>
    status === 'planned' &&
    post.platform === platform &&
    (!account || !account_id || account === account_id) &&
    serverMs(at) === serverMs(scheduled_at);

interface Series {
  item_ids: string[];
  platform: string;
  account_id: string;
  start_date: string;
  time: string;
  every_days: number;
  timezone: string;
}

interface RuleText {
  match: 'any' | 'keywords';
  keywords: string[];
  item_id: string;
  platform: string;
  action: string;
  reply_text: string;
  dm_text: string;
  active: boolean;
}

/** The filters for content, published posts and insights. An empty filter lets everything through. */
export interface Filter {
  businesses: readonly string[];
  platform: string;
  words: string;
}

const joined = (ids: readonly string[]) => ids.join(',');
const orLeftOut = (text: string) => text || undefined;

/** The part after "#" isn't sent. It tells the main process that plans for different items aren't the same request. */
const plansFor = (item: string) => route`/api/content/slots#${item}`;

const detailOf = async (ctx: ScreenContext, item: string) =>
  readDetail(await ctx.get(route`/api/content/items/${item}`));

/** Drops the owner's unsaved changes to posts that have been published and can't be changed any more. */
function endLateChanges({ copyOf }: ScreenContext, slots: Slot[]) {
  const placeOf = (id: string) => copyOf('planned post', id);
  const begun = copiesIn(placeOf, () => {}).ids();
  for (const slot of slots) if (!isOpen(slot) && begun.includes(slot.id)) endCopies(placeOf(slot.id));
}

export type HubCalls = ReturnType<typeof hubCalls>;

export const hubCalls = (ctx: ScreenContext) => ({
  settings: async () => readSettings(await ctx.get('/api/content/settings')),
  saveSettings: async (change: Partial<Settings>) =>
    readSettings(await ctx.api('PATCH', '/api/content/settings', change)),
  businesses: async () =>
    listIn(await ctx.get('/api/content/businesses'), 'businesses').map((entry) => {
      const { id, name, content_count } = asRecord(entry);
      return {
        id: asText(id),
        name: asText(name),
        count: typeof content_count === 'number' ? content_count : undefined,
      };
    }),
  async addBusiness(name: string) {
    const answer = asRecord(await ctx.api('POST', '/api/content/businesses', { name }));
    return asText(asRecord(answer.business ?? answer).id);
  },
  limits: () => ctx.get('/api/content/limits'),

  async items({ businesses, words, platform }: Filter) {
    const [business, q] = [orLeftOut(joined(businesses)), orLeftOut(words)];
    const path = route`/api/content/items?business=${business}&q=${q}&platform=${orLeftOut(platform)}`;
    return listIn(await ctx.get(path), 'items').map(readItem);
  },
  async addItem(item: {
    title: string;
    kind: string;
    business_id: string;
    platforms: readonly string[];
    stage: 'idea';
    brief?: string;
    messages?: string[];
    rating?: number;
  }) {
    return readItem(asRecord(await ctx.api('POST', '/api/content/items', item)).item);
  },
  item: (id: string) => detailOf(ctx, id),
  changeItem: (id: string, change: Record<string, unknown>) =>
    ctx.api('PATCH', route`/api/content/items/${id}`, change),
  /** Approves a version of the item or, without a version, the text of a text post. */
  approve: (id: string, version = '') =>
    ctx.api('POST', route`/api/content/items/${id}/approve`, { version_id: version }),
  importVersion: async (id: string, url: string, note: string) =>
    readOutcome(await ctx.api('POST', route`/api/content/items/${id}/import`, { url, note })),
  saveCopy: (
    id: string,
    { platform, ...copy }: Partial<Omit<CopyRow, 'updated'>> & Pick<CopyRow, 'platform'>,
  ) => ctx.api('PUT', route`/api/content/items/${id}/copy/${platform}`, copy),
  saveSlides: (id: string, versions: readonly string[]) =>
    ctx.api('PUT', route`/api/content/items/${id}/slides`, { version_ids: versions }),
  preview: async (id: string, platform: string, account = '') =>
    readPreview(
      await ctx.get(route`/api/content/items/${id}/preview?platform=${platform}&account_id=${account}`),
    ),

  async addComment(
    id: string,
    comment: { body: string; version_id: string; t_seconds: number | null },
    held?: ReviewComment[],
  ) {
    const path = route`/api/content/items/${id}/comments`;
    const made = await orFound(
      path,
      async () => asRecord(asRecord(await ctx.api('POST', path, comment)).comment),
      newIn(
        held,
        async () => (await detailOf(ctx, id)).comments,
        ({ body }) => body === comment.body,
      ),
    );
    return asText(made.id);
  },
  setComment: (comment: string, status: 'open' | 'resolved') =>
    ctx.api('PATCH', route`/api/content/comments/${comment}`, { status }),

  async library({ businesses, platform, words }: Filter, days: number) {
    const path = route`/api/content/library?business=${joined(businesses)}&platform=${platform}&days=${days}&q=${words}`;
    return readEntries(await ctx.get(path));
  },
  insights: async ({ businesses, platform }: Filter, zone: string) =>
    readGroups(
      await ctx.get(
        route`/api/content/insights?business=${joined(businesses)}&platform=${platform}&tz=${zone}`,
      ),
    ),

  brain: async (businesses: readonly string[]) =>
    readBrain(await ctx.get(route`/api/content/brain?business=${orLeftOut(joined(businesses))}`)),
  itemBrain: async (id: string) => readItemBrain(await ctx.get(route`/api/content/items/${id}/brain`)),
  evidence: async (rule: string) =>
    listIn(await ctx.get(route`/api/content/brain/rules/${rule}/evidence`), 'evidence').map(readEvidence),
  changeRule: (rule: string, change: { status?: 'active' | 'retired'; body?: string }) =>
    ctx.api('PATCH', route`/api/content/brain/rules/${rule}`, change),
  addRule: (rule: Record<'body' | 'business_id' | 'platform' | 'style_id' | 'topic' | 'polarity', string>) =>
    ctx.api('POST', '/api/content/brain/rules', rule),
  styles: async (business: string) =>
    listIn(await ctx.get(route`/api/content/styles?business=${business}`), 'styles').map(readStyle),
  addStyle: (style: Record<'name' | 'description' | 'business_id', string>) =>
    ctx.api('POST', '/api/content/styles', style),
  changeStyle: (style: string, change: { name?: string; description?: string }) =>
    ctx.api('PATCH', route`/api/content/styles/${style}`, change),

  async messages(business: string, item: string, after: string) {
    const path = route`/api/content/chat?business=${business}&item=${orLeftOut(item)}&after=${orLeftOut(after)}`;
    return listIn(await ctx.get(path), 'messages').map(readMessage);
  },
  /** Sends a message to the content agent. `held` are the earlier messages, to find the new one if no answer comes. */
  say(
    { business, item, body, files }: { business: string; item: string; body: string; files: string[] },
    held: ChatMessage[],
    news: () => Promise<ChatMessage[]>,
  ) {
    const message = { business_id: business, body, item_id: item || null };
    const sent = files.length ? { ...message, attachments: files } : message;
    const path = route`/api/content/chat#${item}`;
    return orFound(
      path,
      async () => readMessage(asRecord(await ctx.api('POST', path, sent)).message),
      newIn(held, news, (one) => one.role === 'owner' && one.body === body),
    );
  },
  async answerProposal(message: string, at: number, accept: boolean) {
    const path = route`/api/content/chat/${message}/proposals/${at}`;
    return readMessage(asRecord(await ctx.api('POST', path, { accept })).message);
  },
  async attach(file: File) {
    const [sent] = await ctx.filesOf([file]);
    const answer = asRecord(await ctx.upload('/api/content/chat/files', sent ? [sent] : []));
    const { file_id, id } = asRecord(answer.file ?? answer);
    return asText(file_id) || asText(id);
  },

  async accounts() {
    const answer = readAccounts(await ctx.get('/api/content/accounts'));
    // an older version of the platform has a separate route that tells how many accounts the owner may connect
    const slots =
      answer.slots ??
      (await ctx.get('/api/connections/zernio/entitlement').then(readAccountSlots, () => undefined));
    return { ...answer, slots };
  },
  async signInAddress(platform: string) {
    const answer = asRecord(await ctx.api('ASK', '/api/connections/zernio/oauth/url', { platform }));
    return { address: asText(answer.url), state: asText(answer.state) };
  },
  handBackSignIn: (state: string) => ctx.api('ASK', '/api/connections/zernio/oauth/cancel', { state }),
  async accountSlotCheckout(success_url: string, cancel_url: string) {
    const order = { quantity: 1, success_url, cancel_url };
    const answer = asRecord(await ctx.api('ASK', '/api/connections/zernio/slots/checkout', order));
    return asText(answer.checkout_url) || asText(answer.url);
  },
  disconnect: (account: string) =>
    ctx.api('SET', '/api/connections/zernio/disconnect', { account_id: account }),

  async calendar(start: string, end: string, businesses: readonly string[]) {
    const path = route`/api/content/calendar?start=${start}&end=${end}&business=${joined(businesses)}`;
    const slots = listIn(await ctx.get(path), 'slots').map(readSlot);
    endLateChanges(ctx, slots);
    return slots;
  },
  async suggestions(
    start: string,
    days: number,
    platforms: readonly string[],
    business: string,
    zone: string,
  ) {
    const path = route`/api/content/recommendations?start=${start}&days=${days}&platform=${joined(platforms)}&business=${business}&tz=${zone}`;
    return listIn(await ctx.get(path), 'slots').map(readSuggestion);
  },
  planPost(item: string, plan: Plan) {
    const path = plansFor(item);
    return orFound<unknown>(
      path,
      () => ctx.api('POST', path, { item_id: item, ...plan }),
      async () => (await detailOf(ctx, item)).posts.find(isPlannedAs(plan)),
    );
  },
  /** Finds a post that an earlier try has planned, though its answer was lost. */
  async plannedBefore(item: string, tries: readonly Plan[]) {
    const { posts } = await detailOf(ctx, item);
    const found = posts.find((post) => tries.some((plan) => isPlannedAs(plan)(post)));
    if (found) await qv2.settleWrite(plansFor(item));
    return found;
  },
  changePost: async (post: string, plan: Plan) =>
    readSavedSlot(await ctx.api('PATCH', route`/api/content/slots/${post}`, plan)),
  post: async (post: string) => readPostDetails(await ctx.get(route`/api/content/slots/${post}`)),
  /** Publishes a failed post again. `attempts` are the earlier tries, to find the new one if no answer comes. */
  retryPost(post: string, attempts: readonly unknown[]) {
    const path = route`/api/content/slots/${post}/retry`;
    return orFound<unknown>(
      path,
      () => ctx.api('POST', path),
      async () => {
        const now = readPostDetails(await ctx.get(route`/api/content/slots/${post}`));
        return now.slot.status !== 'failed' || now.attempts.length > attempts.length || undefined;
      },
    );
  },
  async removePost(post: string) {
    await ctx.api('DELETE', route`/api/content/slots/${post}`);
    endCopies(ctx.copyOf('planned post', post));
  },
  async planSeries(series: Series) {
    const path = '/api/content/slots/series';
    const [first = ''] = series.item_ids;
    const startsWith = ({ status, platform, at }: ItemDetail['posts'][number]) =>
      status === 'planned' &&
      platform === series.platform &&
      toLocalInput(new Date(serverMs(at)), series.timezone) === `${series.start_date}T${series.time}`;
    const answer = await orFound<unknown>(
      path,
      () => ctx.api('POST', path, series),
      async () => (await detailOf(ctx, first)).posts.find(startsWith) && {},
    );
    return asRecord(answer).count;
  },
  checkPost: async (item: string, platform: string, format: string) =>
    readProblems(await ctx.api('ASK', '/api/content/check', { item_id: item, platform, format })),
  async fixVersion(item: string, version: string, action: string, params: Record<string, unknown>) {
    const path = route`/api/content/items/${item}/versions/${version}/fix`;
    const answer = asRecord(await ctx.api('POST', path, { action, params }));
    return readOutcome({ version: answer.version ?? answer }).version;
  },

  comments: async (platform: string) =>
    readComments(await ctx.get(route`/api/content/inbox/comments?platform=${orLeftOut(platform)}`)),
  replyTo({ id, slot, replies }: AudienceComment, message: string, isPrivate: boolean) {
    const path = route`/api/content/inbox/comments/reply#${id}`;
    const count = (of: AudienceComment['replies'] = []) => of.filter(({ text }) => text === message).length;
    return orFound<unknown>(
      path,
      () => ctx.api('POST', path, { slot_id: slot, comment_id: id, message, private: isPrivate }),
      async () => {
        const now = readComments(await ctx.get('/api/content/inbox/comments')).find((one) => one.id === id);
        return count(now?.replies) > count(replies) || undefined;
      },
    );
  },
  hideComment: (comment: { id: string; slot: string }) =>
    ctx.api('SET', '/api/content/inbox/comments/hide', { slot_id: comment.slot, comment_id: comment.id }),
  conversations: async () => readConversations(await ctx.get('/api/content/inbox/conversations')),
  conversation: async ({ id, account }: Conversation) =>
    readMessages(await ctx.get(route`/api/content/inbox/conversations/${id}/messages?account=${account}`)),
  /** Sends a private message. If the answer is lost, looks for a message with this text that isn't in `held`. */
  writeTo({ id, account }: Conversation, message: string, held?: Message[]) {
    const path = route`/api/content/inbox/conversations/${id}/messages`;
    const count = (all: Message[]) => all.filter(({ isOwn, text }) => isOwn && text === message).length;
    return orFound<unknown>(
      path,
      () => ctx.api('POST', path, { account_id: account, message }),
      async () => {
        const now = readMessages(await ctx.get(`${path}?account=${encodeURIComponent(account)}`));
        return (held && count(now) > count(held)) || undefined;
      },
    );
  },

  autoReplies: async () => readAutoReplies(await ctx.get('/api/content/autoreplies')),
  addAutoReply(rule: RuleText) {
    const path = '/api/content/autoreplies';
    const isThis = ({ keywords, item, platform, reply, message }: AutoReply) =>
      `${[keywords, item, platform, reply, message]}` ===
      `${[rule.keywords, rule.item_id, rule.platform, rule.reply_text, rule.dm_text]}`;
    return orFound<unknown>(
      path,
      () => ctx.api('POST', path, rule),
      async () => readAutoReplies(await ctx.get(path)).find(isThis),
    );
  },
  changeAutoReply: (id: string, change: Partial<RuleText>) =>
    ctx.api('PATCH', route`/api/content/autoreplies/${id}`, change),
  async removeAutoReply(id: string) {
    await ctx.api('DELETE', route`/api/content/autoreplies/${id}`);
    endCopies(ctx.copyOf('auto reply', id));
  },
  guides: async () => readGuides(await ctx.get('/api/content/cta')),
  checkGuides: async () => readGuides(await ctx.api('ASK', '/api/content/cta/check')),

  updates: async () => readUpdates(await ctx.get('/api/content/notifications')),
  /** Turns a WhatsApp notification on or off. Returns undefined if the answer doesn't tell which ones are on. */
  async changeUpdate(change: { published?: boolean; failed?: boolean }) {
    const answer = await ctx.api('PATCH', '/api/content/notifications', change);
    return asRecord(answer).whatsapp ? readUpdates(answer) : undefined;
  },
  sendPhoneCode: (phone: string) =>
    ctx.api('ASK', '/api/content/notifications/phone/start', { phone, region: '' }),
  confirmPhone: (phone: string, code: string) =>
    ctx.api('POST', '/api/content/notifications/phone/confirm', { phone, code, region: '' }),
});
