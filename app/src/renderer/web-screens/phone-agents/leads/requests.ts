// All requests about leads and insights.
import { route } from '../../../../shared/platform-path.ts';
import { newIn, orFound } from '../../../shared/unanswered.ts';
import { readRun, type Source } from '../activity/records.ts';
import type { VoiceAgentProfile } from '../records.ts';
import { VOICE_FLOWS, voiceFlowsRequest } from '../request.ts';
import { readAdvice, readMetrics } from './insight-records.ts';
import {
  readLead,
  readLeadList,
  readLeadsFile,
  type FollowUp,
  type Queue,
  type VoiceLead,
} from './records.ts';

export const LEADS_ON_A_PAGE = 50;

export interface LeadFilters {
  mode: Source;
  query: string;
  /** One stage, or empty for all stages. */
  status: string;
  queue: Queue;
  sort: 'newest' | 'oldest' | 'due';
  offset: number;
}

/** One agent, or all agents of the business if `pid` is empty. */
interface Whose {
  business_id: string;
  pid: string;
}

interface Period {
  /** `start` and `end` are days. If they are empty, the platform chooses the period. */
  start: string;
  end: string;
}

export const leadsApi = {
  list: async (
    { business_id, pid }: Whose,
    { mode, query, status, queue, sort, offset }: LeadFilters,
    tz: string,
  ) =>
    readLeadList(
      await voiceFlowsRequest(
        route`/leads?business_id=${business_id}&pid=${pid}&mode=${mode}&query=${query}&status=${status}&queue=${queue}&sort=${sort}&tz=${tz}&offset=${offset}`,
      ),
    ),
  /** All leads that match the filters, not only one page. */
  exported: async (
    { business_id, pid }: Whose,
    { mode, query, status, queue, sort }: LeadFilters,
    tz: string,
  ) =>
    readLeadsFile(
      await voiceFlowsRequest(
        route`/leads/export?business_id=${business_id}&pid=${pid}&mode=${mode}&query=${query}&status=${status}&queue=${queue}&sort=${sort}&tz=${tz}`,
      ),
    ),
  lead: async (id: string) => readLead(await voiceFlowsRequest(route`/leads/${id}`)),
  save: async ({ id, work_version }: VoiceLead, { status, notes, next_step, due_at }: FollowUp) =>
    readLead(
      await voiceFlowsRequest(route`/leads/${id}`, {
        method: 'PUT',
        body: { status, notes, next_step, due_at, version: work_version },
      }),
    ),
  /** Assesses a lead, which costs money. If no answer comes, the lead shows whether the assessment was made. */
  assess({ id, assessments }: VoiceLead, { version }: VoiceAgentProfile) {
    const path = route`/leads/${id}/analyze`;
    return orFound<unknown>(
      VOICE_FLOWS + path,
      () => voiceFlowsRequest(path, { method: 'POST', body: { version } }),
      newIn(
        assessments,
        async () => (await leadsApi.lead(id)).assessments,
        () => true,
      ),
    );
  },
  run: async (id: string) => readRun(await voiceFlowsRequest(route`/runs/${id}`)),
  metrics: async ({ business_id, pid }: Whose, mode: Source, { start, end }: Period) =>
    readMetrics(
      await voiceFlowsRequest(
        route`/analytics?business_id=${business_id}&pid=${pid}&mode=${mode}&start=${start}&end=${end}`,
      ),
    ),
  advice: async ({ id, version }: VoiceAgentProfile, mode: Source, { start, end }: Period) =>
    readAdvice(
      await voiceFlowsRequest(route`/profiles/${id}/optimize`, {
        method: 'POST',
        body: { version, start, end, mode },
      }),
    ),
};
