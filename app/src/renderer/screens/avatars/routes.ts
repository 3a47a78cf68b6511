// All that this screen asks of the platform.
import { route } from '../../../shared/platform-path.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import { asRecord, asText } from '../host/index.ts';
import type { MakingContext } from '../kits/making/index.ts';
import { readReport, readReview, type Review } from './cases/cases.ts';
import type { Recording } from './voice/recording.ts';
import { readAvatar, readList, type Avatar, type Config } from './records.ts';

export const avatarRoutes = (ctx: MakingContext) => ({
  list: async () => readList(await ctx.get(route`/api/avatars`)),
  connect: (key: string) => ctx.call('SET', route`/api/avatars/connection`, { api_key: key }),

  create: async (config: Config) => readAvatar(await ctx.post(route`/api/avatars`, config)),
  save: async (id: string, config: Config, revision: number) =>
    readAvatar(await ctx.put(route`/api/avatars/${id}`, { config, revision })),
  publish: async (id: string) => readAvatar(await ctx.post(route`/api/avatars/${id}/publish`)),
  pause: async (id: string) => readAvatar(await ctx.call('SET', route`/api/avatars/${id}/pause`)),
  /** `held` are the avatars before the request: if its answer is lost, the duplicate is the one that `held` lacks. */
  duplicate(id: string, revision: number, name: string, held: Avatar[]) {
    const path = route`/api/avatars/${id}/duplicate`;
    return orFound(
      path,
      async () => readAvatar(await ctx.post(path, { revision, name })),
      newIn(
        held,
        async () => readList(await ctx.get(route`/api/avatars`)).avatars,
        ({ config }) => config.name === name,
      ),
    );
  },

  faces: (page: number) => ctx.get(route`/api/avatars/faces?limit=24&page=${page}`),
  uploadPicture: async (file: File) =>
    asText(asRecord(await ctx.upload(route`/api/avatars/image`, file)).url),

  voices: (source: string, page: number) =>
    ctx.get(route`/api/avatars/voices?source=${source}&page=${page}&limit=12`),
  /** How far the avatar provider is with preparing the avatar's personal voice. */
  voice: (id: string) => ctx.get(route`/api/avatars/${id}/voice`),
  makeVoice: async (id: string, { file, name, requestId, segment }: Recording, revision: number) =>
    readAvatar(
      await ctx.upload(
        route`/api/avatars/${id}/voice`,
        file!,
        {
          name: name.trim(),
          consent: 'true',
          revision: String(revision),
          request_id: requestId,
          ...(segment && { start_seconds: String(segment.start), end_seconds: String(segment.end) }),
        },
        { method: 'SET' },
      ),
    ),

  actionAgents: () => ctx.get(route`/api/avatars/action-agents`),

  activity: (id: string, before: string) =>
    ctx.get(route`/api/avatars/${id}/activity?limit=50&before=${before || undefined}`),
  resolveRequest: (id: string, item: string) =>
    ctx.call('SET', route`/api/avatars/${id}/activity/${item}/resolve`),
  conversations: (id: string, page: number) =>
    ctx.get(route`/api/avatars/${id}/conversations?page=${page}&limit=20`),
  conversation: (id: string, conversation: string) =>
    ctx.get(route`/api/avatars/${id}/conversations/${conversation}`),

  /** Reads the figures of the last `days` days, and the conversations in which the avatar collected something. */
  operations: async (id: string, days: number) =>
    readReport(await ctx.get(route`/api/avatars/${id}/operations?days=${days}`)),
  saveReview: async (id: string, conversation: string, { status, note, followUpAt, revision }: Review) =>
    readReview(
      asRecord(
        await ctx.put(route`/api/avatars/${id}/operations/${conversation}`, {
          revision,
          status,
          note,
          follow_up_at: followUpAt || null,
        }),
      ).review,
    ),
  overview: () => ctx.get(route`/api/avatars/overview`),

  history: (id: string) => ctx.get(route`/api/avatars/${id}/config-history`),
  /** Whether a configuration, saved or not, can be published. */
  readiness: (config: Config) => ctx.call('ASK', route`/api/avatars/readiness`, config),

  makeLandingPage: async (id: string, revision: number) =>
    asText(asRecord(await ctx.post(route`/api/avatars/${id}/landing-page`, { revision })).app_id),
  minutes: () => ctx.get(route`/api/avatars/minutes`),
  /** `checkout` and `portal` return the address of a page for the browser. */
  checkout: async (kind: 'package' | 'topup', id = '') =>
    asText(
      asRecord(await ctx.call('ASK', route`/api/avatars/minutes/checkout`, { kind, package: id }))
        .checkout_url,
    ),
  portal: async () => asText(asRecord(await ctx.call('ASK', route`/api/avatars/minutes/portal`)).url),
});
