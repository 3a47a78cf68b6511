// The routes that the video studio calls.
import { route } from '../../../shared/platform-path.ts';
import { localTimeZone } from '../../../shared/zoned-time.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import { asRecord, asText } from '../host/index.ts';
import { refusalOf, type MakingContext } from '../kits/making/index.ts';
import {
  readAccess,
  readChoices,
  readCredits,
  readJob,
  readJobs,
  readModels,
  readPost,
  readPublisher,
  readQuote,
  readReferences,
  type Access,
  type Job,
  type Reference,
} from './records.ts';
import { writtenClips, type Choices, type Texts } from './rules.ts';

interface PostRequest {
  caption: string;
  /** When to publish; empty to publish now. */
  scheduledFor: string;
  isPromotional: boolean;
}

export function videoRoutes(ctx: MakingContext) {
  const references = async (call: Promise<unknown>) => readReferences(asRecord(await call).refs);
  const jobs = async () => readJobs(await ctx.get(route`/api/video-studio/jobs?limit=80`));

  return {
    /** Reads what the owner may do in the studio. If refused, the studio is locked; other failures are thrown. */
    async access(): Promise<Access> {
      try {
        return readAccess(await ctx.get(route`/api/video-studio/access`));
      } catch (failure) {
        if (refusalOf(failure).status === 403) return readAccess({});
        throw failure;
      }
    },
    async owner() {
      const { user } = asRecord(await ctx.get(route`/api/auth/me`));
      const { name, full_name, email } = asRecord(user);
      return { name: asText(name) || asText(full_name), email: asText(email).trim() };
    },
    join: (email: string, name: string) =>
      ctx.post(route`/api/video-generation/waitlist`, {
        email,
        name,
        locale: ctx.lang,
        source: 'video_studio',
      }),

    models: async () => readModels(await ctx.get(route`/api/video-studio/models`)),
    quote: async ({ model, resolution, isLong, longDuration, duration }: Choices) =>
      readQuote(
        await ctx.call('ASK', route`/api/video-studio/quote`, {
          model,
          resolution,
          duration: isLong ? longDuration : duration,
          long_mode: isLong,
        }),
      ),
    saveKey: (provider: 'fal' | 'bfl', key: string) =>
      ctx.call(
        'SET',
        provider === 'fal' ? route`/api/video-studio/fal-key` : route`/api/video-studio/bfl-key`,
        { api_key: key },
      ),
    async people(isFresh: boolean) {
      const answer = await ctx.get(
        route`/api/video-studio/heygen/catalog?refresh=${isFresh ? 'true' : undefined}`,
      );
      return { avatars: readChoices(answer, 'avatars'), voices: readChoices(answer, 'voices') };
    },

    credits: async () => readCredits(await ctx.get(route`/api/video-studio/credits`)),
    async checkout(cents: number) {
      const answer = await ctx.call('ASK', route`/api/video-studio/credits/checkout`, {
        amount_cents: cents,
      });
      return asText(asRecord(answer).checkout_url);
    },

    references: () => references(ctx.get(route`/api/video-studio/ref-media`)),
    setReferences: (refs: Reference[]) =>
      references(ctx.call('SET', route`/api/video-studio/ref-media`, { refs })),
    removeReference: (url: string) => references(ctx.del(route`/api/video-studio/ref-media?url=${url}`)),
    async addReference(file: File, held: Reference[]) {
      const { refs, url, type } = asRecord(await ctx.upload(route`/api/video-studio/upload-ref`, file));
      const kind = asText(type) || (file.type.startsWith('audio/') ? 'audio' : 'image');
      return readReferences(refs ?? [...held, { url, name: file.name, type: kind }]);
    },

    /** Orders a video. `held` are the videos ordered earlier: if the answer is lost, they show which one is new. */
    async generate(choices: Choices, texts: Texts, references: Reference[], held: Job[] | undefined) {
      const { model, resolution, aspect, isManual, isLong } = choices;
      const image_urls = references.filter(({ type }) => type === 'image').map(({ url }) => url);
      const audio_urls = references.filter(({ type }) => type === 'audio').map(({ url }) => url);
      const prompt = texts.prompt.trim();
      const clips = isManual ? texts.clips.slice(0, writtenClips(choices)).map((clip) => clip.trim()) : [];
      const voice_style = texts.voiceStyle.trim();
      const shared = { prompt, model, resolution, aspect_ratio: aspect, image_urls, audio_urls };
      const path = isLong ? route`/api/video-studio/long-generate` : route`/api/video-studio/generate`;
      const order = isLong
        ? {
            ...shared,
            story: isManual ? '' : texts.story.trim() || prompt,
            prompt_mode: isManual ? 'manual' : 'auto',
            segment_prompts: clips,
            duration: choices.longDuration,
            voice_style,
          }
        : {
            ...shared,
            duration: choices.duration,
            heygen_avatar_id: choices.avatarId,
            heygen_voice_id: choices.voiceId,
            heygen_speed: choices.speed,
            heygen_caption: choices.hasCaptions,
          };
      // the answer lacks what the video is made from, so these fields are added to it until the platform lists the job
      const sent = {
        ref_urls: image_urls,
        audio_urls,
        ...(isLong && {
          voice_style,
          long_prompt_mode: isManual ? 'manual' : 'auto',
          long_summary: isManual ? prompt : '',
          long_segment_prompts: clips,
        }),
      };
      return orFound<{ job?: Job; credits?: Record<string, unknown> }>(
        path,
        async () => {
          const { job, credits } = asRecord(await ctx.post(path, order));
          return {
            job: job ? readJob({ ...asRecord(job), ...sent }) : undefined,
            credits: credits ? asRecord(credits) : undefined,
          };
        },
        async () => {
          const isThis = (job: Job) => job.model === model && job.prompt === prompt;
          const job = await newIn(held, async () => (await jobs()).jobs, isThis)();
          return job && { job };
        },
      );
    },

    jobs,
    deleteJob: (id: string) => ctx.del(route`/api/video-studio/jobs/${id}`),

    publisher: async () => readPublisher(await ctx.get(route`/api/connections/zernio-tiktok/status`)),
    signInAddress: async () =>
      asText(asRecord(await ctx.get(route`/api/connections/zernio-tiktok/oauth/url`)).url),
    post: async (id: string) => readPost(await ctx.get(route`/api/video-studio/jobs/${id}/tiktok-status`)),
    publish: async (id: string, { caption, scheduledFor, isPromotional }: PostRequest) =>
      asRecord(
        await ctx.post(route`/api/video-studio/jobs/${id}/tiktok-publish`, {
          caption: caption.trim(),
          scheduled_for: scheduledFor,
          timezone: localTimeZone(),
          brand_organic_toggle: isPromotional,
        }),
      ),
  };
}
