// Campaigns, drafts and planned sends, as the platform sends them.
import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';

export type Campaign = ReturnType<typeof readCampaign>;

export function readCampaign(value: unknown) {
  const record = asRecord(value);
  const { schedule, filters, email_options } = record;
  const numbers = (...keys: string[]) => keys.reduce((sum, key) => sum + asNumber(record[key]), 0);
  return {
    ...texts(
      value,
      ...(['id', 'name', 'subject', 'template_name', 'body_text', 'channel', 'list_name', 'status'] as const),
      ...(['started_at', 'updated_at', 'dispatch_completed_at', 'folder_id', 'last_error'] as const),
      ...(['send_strategy', 'send_window_start_at', 'send_window_end_at', 'next_send_at'] as const),
      ...(['sender_phone_number_id', 'transport_mode', 'batch_size'] as const),
    ),
    zone: asText(record.send_window_timezone) || 'UTC',
    total: numbers('total_count'),
    delivered: numbers('delivered_count'),
    failed: numbers('failed_count', 'delivery_failed_count'),
    listIds: asList(asRecord(filters).list_ids).map(asText),
    schedule: schedule ? asRecord(schedule) : undefined,
    hasExperiment: !!asRecord(email_options).experiment,
  };
}

export type CampaignDraft = ReturnType<typeof readDraft>;

export function readDraft(value: unknown) {
  const { form } = asRecord(value);
  return {
    ...texts(value, 'id', 'updated_at', 'folder_id'),
    name: asText(asRecord(form).name),
    channel: asText(asRecord(form).channel),
  };
}

export type CampaignFolder = ReturnType<typeof readFolder>;

export const readFolder = (value: unknown) => ({
  ...texts(value, 'id', 'name'),
  counts: {
    campaigns: asRecord(value).campaigns_count as number | undefined,
    drafts: asRecord(value).drafts_count as number | undefined,
  },
});

export type Recipient = ReturnType<typeof readRecipient>;

const readRecipient = (value: unknown) =>
  texts(
    value,
    ...(['id', 'full_name', 'first_name', 'channel_address', 'phone', 'email', 'status'] as const),
    ...(['delivery_status', 'sent_at', 'delivered_at', 'read_at', 'error'] as const),
  );

interface FailureGroup {
  code: string;
  count: number;
  explanations: Record<string, { label: string; action: string }>;
}

export interface DeliveryFailureSummary {
  total: number;
  groups: FailureGroup[];
}

/** Reads why messages couldn't be delivered, and how many; undefined if the answer doesn't tell. */
function readFailures(value: unknown): DeliveryFailureSummary | undefined {
  const { total, groups } = asRecord(value);
  if (typeof total !== 'number' || !Number.isFinite(total) || !Array.isArray(groups)) return undefined;
  return {
    total,
    groups: groups.map((one) => ({
      code: asText(asRecord(one).code),
      count: asNumber(asRecord(one).count),
      explanations: Object.fromEntries(
        Object.entries(asRecord(asRecord(one).explanations)).map(([lang, words]) => [
          lang,
          texts(words, 'label', 'action'),
        ]),
      ),
    })),
  };
}

export function readDetails(answer: unknown) {
  const { campaign, recipients } = asRecord(answer);
  return {
    campaign: readCampaign(campaign),
    failures: readFailures(asRecord(campaign).failure_summary),
    recipients: asList(recipients).map(readRecipient),
  };
}

export type Experiment = ReturnType<typeof readExperiment>;

export function readExperiment(answer: unknown) {
  const { experiment, queue } = asRecord(answer);
  const { winner, cohorts, scores } = asRecord(experiment);
  const versions = (['A', 'B'] as const).map((version) => {
    const cohort = asList(cohorts).find((one) => asRecord(one).cohort === version);
    const score = asRecord(scores)[version];
    const { sent, engaged } = asRecord(score);
    return {
      version,
      count: asNumber(asRecord(cohort).count),
      score: score ? { sent: asNumber(sent), engaged: asNumber(engaged) } : undefined,
    };
  });
  return {
    test: experiment
      ? { winner: asText(winner), versions, basis: asText(asRecord(scores).basis) }
      : undefined,
    queue: asList(queue).map((one) => ({
      ...texts(one, 'status', 'reason', 'next_attempt_at'),
      count: asNumber(asRecord(one).count),
    })),
  };
}

export const channelLabel = (channel: string, say: Speech['say']) =>
  channel === 'email' ? say('Email') : channel === 'sms' ? say('SMS') : say('WhatsApp');

/** A planned send can be changed until it has started or was canceled. */
export const isEditable = ({ started_at, status }: Pick<Campaign, 'started_at' | 'status'>) =>
  !started_at && ['queued', 'paused', 'failed'].includes(status);
