// All requests of the editor itself. Its tabs have routes of their own.
import { route, type Route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import { isAsSent, orFound } from '../../../shared/unanswered.ts';
import {
  readFlow,
  readProfile,
  readProfiles,
  type VoiceAgentProfile,
  type VoiceFlowDocument,
} from '../records.ts';
import { VOICE_FLOWS, voiceFlowsRequest as ask, type RequestOptions } from '../request.ts';
import { readSimulation } from '../simulation.ts';

interface FlowIssue {
  code: string;
  /** The id of the step with the issue; empty if the issue is in the settings of the whole flow. */
  node: string;
  /** The keys that lead to the field with the issue. */
  path: string[];
}

export interface FlowValidationReport {
  valid: boolean;
  issues: FlowIssue[];
}

export interface RevisionRow {
  id: string;
  created_at: string;
}

export interface VoiceFlowRevision extends RevisionRow {
  document: VoiceFlowDocument;
}

export interface ChatMessage {
  role: 'user' | 'assistant';
  content: string;
}

export interface AuthorAnswer {
  reply: string;
  document: VoiceFlowDocument;
  /** The agent's version on which the proposed flow is based. */
  base_version: number;
}

const readRevision = (value: unknown): RevisionRow => ({
  id: asText(asRecord(value).id),
  created_at: asText(asRecord(value).created_at),
});

type Agent = Pick<VoiceAgentProfile, 'id' | 'version' | 'business_id'>;
const post = { method: 'POST' } as const;
const put = { method: 'PUT' } as const;

/**
 * Changes an agent. If no answer comes, the agent is read again: a higher version means that somebody has saved it, and
 * `isIt` tells whether that was this change.
 */
function changed(
  { id, version, business_id }: Agent,
  path: Route,
  change: RequestOptions,
  isIt: (now: VoiceAgentProfile) => boolean,
) {
  return orFound(
    VOICE_FLOWS + path,
    async () => readProfile(await ask(path, change)),
    async () =>
      readProfiles(await ask(route`/profiles?business_id=${business_id}`)).find(
        (now) => now.id === id && now.version > version && isIt(now),
      ),
  );
}

export const flows = {
  async validate(document: VoiceFlowDocument): Promise<FlowValidationReport> {
    const report = asRecord(await ask(route`/validate`, { method: 'ASK', body: { document } }));
    return {
      valid: report.valid === true,
      issues: asList(report.issues).map((value) => {
        const issue = asRecord(value);
        return {
          code: asText(issue.code),
          node: asText(issue.node),
          path: asList(issue.path).map(asText),
        };
      }),
    };
  },
  save: (agent: Agent, document: VoiceFlowDocument, enabled: boolean) =>
    changed(
      agent,
      route`/profiles/${agent.id}`,
      { ...put, body: { version: agent.version, document, enabled } },
      (now) => now.enabled === enabled && isAsSent(now.draft, document),
    ),
  publish: (agent: Agent & Pick<VoiceAgentProfile, 'published_id'>) =>
    changed(
      agent,
      route`/profiles/${agent.id}/publish`,
      { ...post, body: { version: agent.version } },
      (now) => now.published_id !== agent.published_id,
    ),

  revisions: async ({ id }: Agent) =>
    asList(asRecord(await ask(route`/profiles/${id}/revisions`)).revisions).map(readRevision),
  async revision({ id }: Agent, revision: string): Promise<VoiceFlowRevision> {
    const answer = await ask(route`/profiles/${id}/revisions/${revision}`);
    return { ...readRevision(answer), document: readFlow(asRecord(answer).document) };
  },
  restore: (agent: Agent, { id, document }: VoiceFlowRevision) =>
    changed(
      agent,
      route`/profiles/${agent.id}/revisions/${id}/restore`,
      { ...post, body: { version: agent.version } },
      (now) => isAsSent(now.draft, document),
    ),

  async author({ id, version }: Agent, message: string, history: ChatMessage[]): Promise<AuthorAnswer> {
    const body = { version, message, history };
    const answer = asRecord(await ask(route`/profiles/${id}/author`, { method: 'ASK', body }));
    return {
      reply: asText(answer.reply),
      document: readFlow(answer.document),
      base_version: asNumber(answer.base_version),
    };
  },
  simulate: async ({ id, version }: Agent) =>
    readSimulation(await ask(route`/profiles/${id}/simulate`, { ...post, body: { version } })),

  activity: async ({ id }: Agent) => asRecord(await ask(route`/profiles/${id}/history`)),
  run: (id: string) => ask(route`/runs/${id}`),
  setRequestStatus: async ({ id }: Agent, request: { id: string; work_version?: number }, status: string) =>
    asRecord(
      await ask(route`/profiles/${id}/requests/${request.id}`, {
        ...put,
        body: { version: request.work_version ?? 0, status },
      }),
    ),
};
