// All that this screen asks of the platform.
import { route } from '../../../shared/platform-path.ts';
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
  type CopyRow,
  type Settings,
} from './records.ts';

/** What narrows the lists. Nothing picked means everything. */
export interface Filter {
  businesses: readonly string[];
  platform: string;
  words: string;
}

const joined = (ids: readonly string[]) => ids.join(',');
const orLeftOut = (text: string) => text || undefined;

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
  item: async (id: string) => readDetail(await ctx.get(route`/api/content/items/${id}`)),
  changeItem: (id: string, change: Record<string, unknown>) =>
    ctx.api('PATCH', route`/api/content/items/${id}`, change),
  /** Without a version it is the text of a text post that is approved. */
  approve: (id: string, version = '') =>
    ctx.api('POST', route`/api/content/items/${id}/approve`, { version_id: version }),
  importVersion: async (id: string, url: string, note: string) =>
    readOutcome(await ctx.api('POST', route`/api/content/items/${id}/import`, { url, note })),
  saveCopy: (id: string, { platform, ...copy }: Omit<CopyRow, 'updated'>) =>
    ctx.api('PUT', route`/api/content/items/${id}/copy/${platform}`, copy),
  saveSlides: (id: string, versions: readonly string[]) =>
    ctx.api('PUT', route`/api/content/items/${id}/slides`, { version_ids: versions }),
  preview: async (id: string, platform: string, account = '') =>
    readPreview(
      await ctx.get(route`/api/content/items/${id}/preview?platform=${platform}&account_id=${account}`),
    ),

  async addComment(id: string, comment: { body: string; version_id: string; t_seconds: number | null }) {
    const answer = asRecord(await ctx.api('POST', route`/api/content/items/${id}/comments`, comment));
    return asText(asRecord(answer.comment).id);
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
  async say(business: string, item: string, body: string, files: string[]) {
    const message = { business_id: business, body, item_id: item || null };
    const sent = files.length ? { ...message, attachments: files } : message;
    return readMessage(asRecord(await ctx.api('POST', '/api/content/chat', sent)).message);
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
});
