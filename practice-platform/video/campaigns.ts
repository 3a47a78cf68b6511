// Advertising campaigns of the video studio: a scripted agent asks one question, plans concepts for videos, and logs
// what happens to them.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Accounts } from '../accounts/accounts.ts';
import type { Drawing } from '../media/drawn-pictures.ts';
import { asText, Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';

const BASE = '/api/video-studio/campaign';
const WORK_MS = 500;
const PER_VIDEO = 1.8;

interface Concept {
  id: string;
  title: string;
  story: string;
  image_prompt: string;
  video_prompt: string;
  image?: string;
  status: string;
}

interface Campaign {
  id: string;
  goal: string;
  channel: string;
  messages: unknown[];
  concepts: Concept[];
  events: { message: string; concept_id?: string; status?: string; created_at: string }[];
}

const stories = [
  ['The last loaf', 'Two neighbors reach for it. They share it on the bench outside.'],
  ['3 a.m.', 'One lit window in a dark street. Inside, hands shape the day’s first dough.'],
  ['The knock', 'A baker knocks on a crust and smiles: it sounds done.'],
  ['Grandma approves', 'She chews. She is silent. She takes a second slice.'],
  ['Crumbs', 'An empty board, a few crumbs, and a child who knows nothing about it.'],
  ['Steam', 'A bag is opened in a cold car, and the windows fog up.'],
  ['Monday', 'Everything goes wrong until the toast pops up.'],
  ['The queue', 'It winds around the corner. Nobody minds.'],
] as const;

const conceptsFor = (goal: string, count: number): Concept[] =>
  stories.slice(0, count).map(([title, story]) => ({
    id: randomUUID(),
    title,
    story,
    image_prompt: title,
    video_prompt: `${story} For: ${goal}`.slice(0, 400),
    status: 'pending',
  }));

/**
 * Ids of the video concepts in the campaign that exists at the start. Two of the videos that exist then belong to them.
 */
export const READY_CONCEPTS = ['concept-ready-0', 'concept-ready-1'];

export function openCampaigns(
  { accountOf }: Accounts,
  addPicture: (drawing: Drawing) => string,
  jobsOf: (call: Call) => Record<string, unknown>[],
) {
  const kept = new Map<string, Campaign[]>();
  let seed = 0;
  const draw = (headline: string) => addPicture({ ratio: '16:9', headline, seed: seed++ });

  function readyCampaign(): Campaign {
    const goal = 'Bring people to the shop before the holidays';
    const concepts = conceptsFor(goal, 4).map((concept, at) => ({
      ...concept,
      id: `concept-ready-${at}`,
      image: draw(concept.title),
      status: at < 2 ? 'approved' : at === 2 ? 'rejected' : 'pending',
    }));
    return {
      id: 'campaign-ready',
      goal,
      channel: 'Instagram',
      messages: [
        { role: 'user', content: goal },
        { role: 'assistant', content: 'Lovely. Here are four ideas.', ready: true },
      ],
      concepts,
      events: [{ message: 'Concepts planned', created_at: timeIn(-50) }],
    };
  }

  function campaignsOf(call: Call) {
    const { id } = accountOf(call);
    const own = kept.get(id) ?? (id === 'owner-dana' ? [readyCampaign()] : []);
    kept.set(id, own);
    return own;
  }
  function campaignWith(call: Call, id: unknown = call.ids.campaign) {
    const found = campaignsOf(call).find((one) => one.id === id);
    if (!found) throw new Refusal(404, 'This campaign no longer exists.');
    return found;
  }
  /** The campaign that the call names, else a new one. */
  function campaignOf(call: Call) {
    const { campaign_id, goal, channel, messages } = call.body;
    let campaign = campaign_id ? campaignWith(call, campaign_id) : undefined;
    if (!campaign) {
      campaign = { id: randomUUID(), goal: '', channel: '', messages: [], concepts: [], events: [] };
      campaignsOf(call).unshift(campaign);
    }
    Object.assign(campaign, { goal: asText(goal), channel: asText(channel), messages });
    return campaign;
  }
  const note = (campaign: Campaign, message: string, concept_id?: string, status?: string) =>
    campaign.events.unshift({ message, concept_id, status, created_at: timeNow() });

  const jobsFor = (call: Call, { concepts }: Campaign) =>
    jobsOf(call).filter(({ campaign_concept_id: of }) => concepts.some(({ id }) => id === of));

  const routes: Routes = {
    [`POST ${BASE}/chat`]: async (call) => {
      const messages = Array.isArray(call.body.messages) ? call.body.messages : [];
      const said = messages.filter(({ role }) => role === 'user');
      await pause(WORK_MS, undefined, { ref: false });
      if (/\bplease fail\b/i.test(asText(said.at(-1)?.content)))
        throw new Refusal(502, 'The campaign agent didn’t answer.');
      const { id } = campaignOf(call);
      const ready = said.length > 1;
      const reply = ready
        ? 'Got it. I’m planning your videos now.'
        : 'Good idea! Who should see it, and what should they do next?';
      return { body: { id, reply, ready } };
    },
    [`POST ${BASE}/plan`]: async (call) => {
      await pause(WORK_MS, undefined, { ref: false });
      const campaign = campaignOf(call);
      campaign.concepts = conceptsFor(campaign.goal, Number(call.body.count) || 5);
      note(campaign, `Concepts planned: ${campaign.concepts.length}`);
      return { body: { id: campaign.id, concepts: campaign.concepts, per_video_usd: PER_VIDEO } };
    },
    [`POST ${BASE}/concept-image`]: async (call) => {
      const { concepts } = campaignWith(call, call.body.campaign_id);
      await pause(WORK_MS, undefined, { ref: false });
      const url = draw(asText(call.body.image_prompt));
      const concept = concepts.find(({ id }) => id === call.body.concept_id);
      if (concept) concept.image = url;
      return { body: { url } };
    },
    [`POST ${BASE}/{campaign}/concept-status`]: (call) => {
      const campaign = campaignWith(call);
      const { concept_id, status } = call.body;
      const concept = campaign.concepts.find(({ id }) => id === concept_id);
      if (!concept) throw new Refusal(404, 'This concept no longer exists.');
      concept.status = asText(status);
      note(campaign, concept.title, undefined, concept.status);
      return { body: { events: campaign.events } };
    },
    [`POST ${BASE}/revise`]: async (call) => {
      const campaign = campaignWith(call, call.body.campaign_id);
      const { id } = Object(call.body.concept) as Concept;
      const concept = campaign.concepts.find((one) => one.id === id);
      if (!concept) throw new Refusal(404, 'This concept no longer exists.');
      await pause(WORK_MS, undefined, { ref: false });
      const feedback = asText(call.body.feedback).trim();
      concept.story = `${concept.story} ${feedback}`.trim();
      concept.image_prompt = `${concept.title}, again`;
      concept.video_prompt = concept.story;
      delete concept.image;
      concept.status = 'pending';
      note(campaign, `${concept.title}: revised`);
      return { body: { concept } };
    },
    [`GET ${BASE}/history`]: (call) => ({
      body: {
        campaigns: campaignsOf(call).map(({ id, goal, channel, concepts }) => ({
          id,
          goal,
          channel,
          concept_count: concepts.length,
        })),
      },
    }),
    [`GET ${BASE}/{campaign}`]: (call) => {
      const campaign = campaignWith(call);
      return { body: { ...campaign, per_video_usd: PER_VIDEO, jobs: jobsFor(call, campaign) } };
    },
    [`GET ${BASE}/{campaign}/events`]: (call) => {
      const campaign = campaignWith(call);
      return { body: { events: campaign.events, jobs: jobsFor(call, campaign) } };
    },
  };

  return {
    routes,
    /** Call this when a video was started for one of a campaign's concepts. */
    filmed(call: Call) {
      const { campaign_id, concept_title } = call.body;
      if (campaign_id) note(campaignWith(call, campaign_id), `Video started: ${asText(concept_title)}`);
    },
  };
}
