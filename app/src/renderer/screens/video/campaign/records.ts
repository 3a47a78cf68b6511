// The platform's records of a campaign: its conversation, its concepts (each the plan for one video) and its log.
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import type { Job } from '../records.ts';

export interface Attachment {
  type: 'image' | 'file';
  name: string;
  /** The content of a picture; not set for other files. */
  data_url?: string;
  /** The beginning of the file's text; not set for a picture. */
  text?: string;
}

export interface Message {
  role: 'user' | 'assistant';
  content: string;
  atts?: Pick<Attachment, 'type' | 'name'>[];
  ready?: boolean;
}

const readMessage = (entry: unknown): Message => {
  const { role, content, atts, ready } = asRecord(entry);
  const files = asList(atts).map((one) => {
    const { type, name } = asRecord(one);
    return { type: type === 'image' ? ('image' as const) : ('file' as const), name: asText(name) };
  });
  return {
    role: role === 'user' ? 'user' : 'assistant',
    content: asText(content),
    ...(files.length && { atts: files }),
    ...(ready !== undefined && { ready: ready === true }),
  };
};

export interface Concept {
  id: string;
  title: string;
  story: string;
  imagePrompt: string;
  videoPrompt: string;
  /** Address of the picture. Empty until the picture is made, or if making it has failed. */
  image: string;
  status: string;
  isDrawing: boolean;
  isRevising: boolean;
  /** The platform's record, which is sent back to ask for a revision. */
  told: Record<string, unknown>;
}

export function readConcept(entry: unknown): Concept {
  const told = asRecord(entry);
  const image = asText(told.image) || asText(told.image_url);
  const imagePrompt = asText(told.image_prompt);
  return {
    ...texts(told, 'id', 'title', 'story'),
    imagePrompt,
    videoPrompt: asText(told.video_prompt),
    image,
    status: asText(told.status) || 'pending',
    isDrawing: !!imagePrompt && !image,
    isRevising: false,
    told,
  };
}

export interface LogEntry {
  text: string;
  conceptId: string;
  status: string;
  createdAt: string;
}

export const readLog = (answer: unknown): LogEntry[] =>
  listIn(answer, 'events').map((entry) => {
    const { message, event_type, concept_id, status, created_at } = asRecord(entry);
    return {
      text: asText(message) || asText(event_type),
      conceptId: asText(concept_id),
      status: asText(status),
      createdAt: asText(created_at),
    };
  });

export interface EarlierCampaign {
  id: string;
  goal: string;
  channel: string;
  concepts: number;
}

export const readEarlier = (answer: unknown): EarlierCampaign[] =>
  listIn(answer, 'campaigns').map((entry) => {
    const { concept_count } = asRecord(entry);
    return {
      ...texts(entry, 'id', 'goal', 'channel'),
      concepts: asNumber(concept_count),
    };
  });

/** The platform sends 0 if there is no price. */
const priceIn = (answer: unknown) => asNumber(asRecord(answer).per_video_usd) || undefined;

export const readPlan = (answer: unknown) => ({
  id: asText(asRecord(answer).id),
  concepts: listIn(answer, 'concepts').map(readConcept),
  perVideo: priceIn(answer),
});

export function readCampaign(answer: unknown) {
  const { goal, channel, messages } = asRecord(answer);
  return {
    ...readPlan(answer),
    goal: asText(goal),
    channel: asText(channel),
    messages: asList(messages).map(readMessage),
  };
}

/** For each concept, the newest video (job) that was ordered for it, if any. The platform lists the newest first. */
export function jobsByConcept(jobs: Job[], concepts: Concept[]): Record<string, Job> {
  const found = concepts.flatMap(({ id }) => {
    const job = jobs.find(({ conceptId }) => conceptId === id);
    return job ? [[id, job] as const] : [];
  });
  return Object.fromEntries(found);
}

/**
 * Adds the ordered videos (jobs) from the campaign's log, by concept. An older job never replaces one that was just
 * begun, or the owner would order and pay for the same video twice.
 */
export function withToldJobs(held: Record<string, Job>, told: Record<string, Job>): Record<string, Job> {
  const news = Object.entries(told).filter(([concept, { id }]) => {
    const job = held[concept];
    return !job || job.id === id || job.status === 'failed';
  });
  return { ...held, ...Object.fromEntries(news) };
}

export const isWaiting = ({ status }: Job) => ['submitting', 'pending', 'processing'].includes(status);

/** Approved concepts that aren't being revised, and have no video that was made or is under way. */
export const conceptsToOrder = (concepts: Concept[], jobs: Record<string, Job>) =>
  concepts.filter(
    ({ id, status, isRevising }) =>
      status === 'approved' && !isRevising && (!jobs[id] || jobs[id].status === 'failed'),
  );
