// What a step's card shows: a summary in one line, how many contacts passed, and its state.
import { asList, asRecord, asText, texts } from '../../../screens/host/index.ts';
import type { Translate } from '../words.ts';
import type { Speech } from '../../runtime/index.ts';
import { numberFormatter } from '../../runtime/formatters.ts';
import {
  isSocialType,
  normalizeNodeType,
  type JourneyEdge,
  type JourneyGraph,
  type JourneyNode,
} from './graph.ts';
import { isImageMessage } from './social.ts';

export interface JourneyRun {
  id: string;
  status: string;
  contact_full_name: string;
  contact_phone: string;
  current_node_id: string;
  last_error: string;
  wake_at: string;
  updated_at: string;
  created_at: string;
}

export function readRun(value: unknown): JourneyRun {
  const run = asRecord(value);
  const text = (key: string) => asText(run[key]);
  return {
    ...texts(run, 'id', 'status', 'contact_full_name', 'contact_phone', 'last_error', 'wake_at'),
    ...texts(run, 'updated_at', 'created_at'),
    current_node_id: text('current_node_id') || text('node_id'),
  };
}

const isOneOf =
  (...statuses: string[]) =>
  ({ status }: Pick<JourneyRun, 'status'>) =>
    statuses.includes(status.toLowerCase());
export const isCompleted = isOneOf('completed', 'done', 'sent', 'delivered', 'read');
export const isFailed = isOneOf('failed', 'error', 'blocked');

export interface NodeStats {
  entered: number;
  completed: number;
  dropoff: number;
}

const firstNumber = (record: Record<string, unknown>, ...keys: string[]) => {
  const value = keys.map((key) => record[key]).find((one) => one !== undefined && one !== null);
  return Number(value ?? 0) || 0;
};
const given = (value: unknown) => (value && typeof value === 'object' ? asRecord(value) : undefined);

export function nodeStats(
  node: JourneyNode,
  { analytics }: Pick<JourneyGraph, 'analytics'>,
  runs: Pick<JourneyRun, 'status'>[],
): NodeStats | undefined {
  const counted =
    given(asRecord(analytics.nodes)[node.id]) ?? given(node.analytics) ?? given(node.data.analytics);
  if (counted)
    return {
      entered: firstNumber(counted, 'entered', 'sent', 'count'),
      completed: firstNumber(counted, 'completed', 'delivered', 'success'),
      dropoff: firstNumber(counted, 'dropoff', 'failed'),
    };
  if (normalizeNodeType(node.type) !== 'whatsapp_template' || !runs.length) return undefined;
  const completed = runs.filter(isCompleted).length;
  return { entered: runs.length, completed, dropoff: runs.length - completed };
}

export function edgeStats(edge: JourneyEdge, { analytics }: Pick<JourneyGraph, 'analytics'>) {
  const counted = given(asRecord(analytics.edges)[edge.id]) ?? given(edge.analytics);
  return counted && { passed: firstNumber(counted, 'passed', 'count') };
}

export type NodeHealth = 'warning' | 'active' | 'live' | 'ready';

export const nodeHealth = (issues: number, isActive: boolean, stats?: NodeStats): NodeHealth =>
  issues ? 'warning' : isActive ? 'active' : stats ? 'live' : 'ready';

export function nodeSummary(
  { type: stored, data }: JourneyNode,
  tx: Translate,
  { say, lang }: Pick<Speech, 'say' | 'lang'>,
): string {
  const type = normalizeNodeType(stored);
  const text = (key: string) => asText(data[key]);
  if (isSocialType(type)) return socialSummary(type, data, say);
  switch (type) {
    case 'whatsapp_template':
      return text('template_name') || tx('workflow.summary.templateMissing');
    case 'sms':
      return text('body_text') || 'SMS';
    case 'email':
      return text('subject') || tx('workflow.node.email');
    case 'wait_event':
      return (
        asList(data.events)
          .map((event) => tx(`workflow.event.${asText(event)}`))
          .join(' · ') || tx('workflow.node.wait_event')
      );
    case 'set_field':
      return text('field') || tx('workflow.node.set_field');
    case 'wait_reply':
      return tx('workflow.summary.wait');
    case 'whatsapp_message':
      return text('body') || text('media_url') || tx('workflow.summary.message');
    case 'delay':
      return duration(Number(data.amount ?? 5), text('unit') || 'minutes', lang);
    case 'tag':
      return text('tag') || tx('workflow.summary.tag');
    case 'start':
    case 'condition':
    case 'end':
      return tx(`workflow.summary.${type}`);
    default:
      return tx(`workflow.node.${type}`);
  }
}

/** An amount of time in words, such as "2 days". `Intl` knows the plural forms of each language. */
const duration = (amount: number, units: string, lang: string) =>
  numberFormatter(lang, {
    style: 'unit',
    unitDisplay: 'long',
    unit: units === 'days' ? 'day' : units === 'hours' ? 'hour' : 'minute',
  }).format(amount);

function socialSummary(type: string, data: JourneyNode['data'], say: Speech['say']) {
  if (type === 'social_follow') return say('Does the person follow you on Instagram?');
  if (type === 'contact_detail')
    return data.detail === 'phone' ? say('Saves a phone number') : say('Saves an email address');
  if (isImageMessage(data)) return say('An image');
  return asText(data.body) || say('A message on Instagram or Facebook');
}
