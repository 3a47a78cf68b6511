import { route } from '../../../../shared/platform-path.ts';
import { orFound } from '../../../shared/unanswered.ts';
import { asRecord, asText } from '../../host/index.ts';
import type { MakingContext } from '../../kits/making/index.ts';
import { readJob, readJobs } from '../records.ts';
import {
  readCampaign,
  readConcept,
  readEarlier,
  readLog,
  readPlan,
  type Attachment,
  type Concept,
  type Message,
} from './records.ts';

const CLIP_SECONDS = 15;

/** Where the owner's text on how to revise a concept is kept until it is sent, or until the campaign was deleted. */
export const copyOfWishes = ({ host }: MakingContext, campaign: string, concept: string) =>
  host.copyOf(
    'concept',
    concept,
    campaign ? route`/api/video-studio/campaign/${campaign}/events` : undefined,
  );

interface About {
  goal: string;
  channel: string;
  messages: Message[];
  /** The campaign's id. Empty until the platform has created the campaign. */
  id: string;
}

export function campaignRoutes(ctx: MakingContext) {
  async function log(campaign: string) {
    const answer = await ctx.get(route`/api/video-studio/campaign/${campaign}/events`);
    return { log: readLog(answer), jobs: readJobs(answer).jobs };
  }

  return {
    async chat({ goal, channel, messages, id }: About, attachments: Attachment[]) {
      const answer = asRecord(
        await ctx.post(route`/api/video-studio/campaign/chat`, {
          goal,
          channel,
          messages,
          attachments,
          campaign_id: id,
        }),
      );
      return { id: asText(answer.id), reply: asText(answer.reply), isReady: answer.ready === true };
    },
    plan: async ({ goal, channel, messages, id }: About, count: number) =>
      readPlan(
        await ctx.post(route`/api/video-studio/campaign/plan`, {
          goal,
          channel,
          count,
          messages,
          campaign_id: id,
        }),
      ),
    image: async (campaign: string, concept: string, image_prompt: string) =>
      asText(
        asRecord(
          await ctx.post(route`/api/video-studio/campaign/concept-image`, {
            image_prompt,
            campaign_id: campaign,
            concept_id: concept,
          }),
        ).url,
      ),
    setStatus: async (campaign: string, concept_id: string, status: string) =>
      readLog(
        await ctx.call('SET', route`/api/video-studio/campaign/${campaign}/concept-status`, {
          concept_id,
          status,
        }),
      ),
    /** Asks for a revised concept. Returns undefined if the platform returns no concept. */
    async revise(goal: string, campaign: string, { told, status, image }: Concept, feedback: string) {
      const { concept } = asRecord(
        await ctx.post(route`/api/video-studio/campaign/revise`, {
          goal,
          concept: { ...told, status, image },
          feedback,
          campaign_id: campaign,
        }),
      );
      return concept ? readConcept({ ...told, ...asRecord(concept) }) : undefined;
    },
    /**
     * Orders the video of a concept that has none. If the answer is lost, a video that is found for the concept must be
     * this one.
     */
    async film(campaign: string, { id, title, videoPrompt, image }: Concept) {
      const path = route`/api/video-studio/generate`;
      const order = {
        prompt: videoPrompt,
        duration: CLIP_SECONDS,
        aspect_ratio: 'auto',
        image_urls: image ? [ctx.absolute(image)] : [],
        campaign_id: campaign,
        concept_id: id,
        concept_title: title,
      };
      const made = await orFound(
        path,
        async () => readJob(asRecord(await ctx.post(path, order)).job),
        async () =>
          (await log(campaign)).jobs.find(({ conceptId, status }) => conceptId === id && status !== 'failed'),
      );
      return { ...made, status: made.status || 'pending', conceptId: id };
    },

    log,
    jobs: async () => readJobs(await ctx.get(route`/api/video-studio/jobs?limit=80`)).jobs,
    earlier: async () => readEarlier(await ctx.get(route`/api/video-studio/campaign/history`)),
    async open(campaign: string) {
      const answer = await ctx.get(route`/api/video-studio/campaign/${campaign}`);
      return { ...readCampaign(answer), log: readLog(answer), jobs: readJobs(answer).jobs };
    },
  };
}
