import { route } from '../../../shared/platform-path.ts';
import { asRecord, asText, listIn } from '../host/index.ts';
import type { MakingContext } from '../kits/making/index.ts';
import { readMessage, type Message } from './conversation/messages.ts';
import { readWorkspace, type Workspace } from './conversation/workspace.ts';
import { readJob, type ChildJob } from './model/child-job.ts';
import { firstText, text } from './model/fields.ts';

export interface Access {
  account: string;
  capabilities: string[];
}

export interface Summary {
  id: string;
  title: string;
}

export interface Opening {
  agentId: string;
  conversation?: Summary;
  conversations?: Summary[];
  /** The plan and the tasks of the conversation. Undefined if the platform sent none. */
  workspace?: Workspace;
  messages: Message[];
  events: unknown[];
  jobs: ChildJob[];
  activeRuns: string[];
}

interface Sending {
  text: string;
  conversationId: string;
  requestId: string;
  imageRefs: string[];
  /** The path of the result that is shown beside the conversation. */
  product: string;
}

export interface Attachment {
  kind: string;
  filename: string;
  /** The text that the platform has found in the file. */
  text: string;
  imageRef: string;
}

export type RoomRoutes = ReturnType<typeof roomRoutes>;

export function roomRoutes(ctx: MakingContext) {
  const stream = (path: string, onEvent: (name: string, data: unknown) => void) =>
    ctx.stream('GET', path, null, onEvent);

  return {
    /** Reads what the account may do here. Undefined if the account has no access to the build room. */
    async access(): Promise<Access | undefined> {
      const answer = asRecord(await ctx.get(route`/api/workroom/access`));
      if (answer.enabled !== true) return undefined;
      const capabilities = listIn(answer, 'capabilities').map((one) => text(asRecord(one).id) || text(one));
      return { account: text(answer.account_id), capabilities: capabilities.filter(Boolean) };
    },

    async open(conversationId: string): Promise<Opening> {
      const answer = asRecord(
        await ctx.get(route`/api/tandrel/bootstrap?conversation_id=${conversationId || 'new'}`),
      );
      return {
        agentId: text(answer.agent_id),
        conversation: readSummary(answer.conversation),
        conversations: Array.isArray(answer.conversations)
          ? answer.conversations.flatMap((one) => readSummary(one) ?? [])
          : undefined,
        workspace: 'workspace' in answer ? readWorkspace(answer.workspace) : undefined,
        messages: readMessages(answer),
        events: listIn(answer, 'task_events'),
        jobs: [...listIn(answer, 'child_jobs'), ...listIn(answer, 'product_jobs')].map(readJob),
        activeRuns: listIn(answer, 'active_runs')
          .map((run) => text(asRecord(run).id))
          .filter(Boolean),
      };
    },

    async send({ text: message, conversationId, requestId, imageRefs, product }: Sending) {
      const answer = asRecord(
        await ctx.call('SET', route`/api/tandrel/messages`, {
          message,
          conversation_id: conversationId,
          locale: document.documentElement.lang || 'en',
          client_request_id: requestId,
          attachments: [],
          ui_context: {
            clarify_mode: false,
            design_context: null,
            selected_product: product ? { route: product } : null,
          },
          ...(imageRefs.length && { image_refs: imageRefs }),
        }),
      );
      return {
        conversation: readSummary(answer.conversation),
        messages: readMessages(answer),
        runId: text(answer.run_id),
        /** The run that was already at work, and has taken on the message as a follow-up; empty if there is none. */
        followUpRunId: text(answer.followup_run_id),
      };
    },

    async attach(file: File, caption: string): Promise<Attachment> {
      const answer = asRecord(
        await ctx.upload(route`/api/tandrel/attachments`, file, { caption, purpose: 'message' }),
      );
      return {
        kind: text(answer.kind),
        filename: text(answer.filename) || file.name,
        text: asText(answer.text),
        imageRef: text(answer.image_ref),
      };
    },

    /** The event stream of all the account's conversations. */
    news: (after: string, onEvent: (name: string, data: unknown) => void) =>
      stream(route`/api/tandrel/events/stream?after_id=${after || undefined}`, onEvent),
    runEvents: (runId: string, after: string, onEvent: (name: string, data: unknown) => void) =>
      stream(route`/api/tandrel/runs/${runId}/events/stream?after_id=${after || undefined}`, onEvent),
    /** The events after the id `after`, oldest first. */
    async readRunEvents(runId: string, after: string, limit: number) {
      const path = route`/api/tandrel/runs/${runId}/events?after_id=${after || undefined}&limit=${limit}`;
      return listIn(await ctx.get(path), 'events').toReversed();
    },
    job: async (jobId: string) => readJob(await ctx.get(route`/api/tandrel/child-jobs/${jobId}`)),

    /** Stops a run. Returns true if the platform can't confirm that all of its work has stopped. */
    stopRun: async (agentId: string, runId: string) =>
      asRecord(await ctx.call('SET', route`/api/agents/${agentId}/runs/${runId}/cancel`, { note: '' }))
        .unconfirmed === true,

    async decide(approvalId: string, decision: 'approve' | 'reject') {
      const answer = asRecord(
        await ctx.post(route`/api/tandrel/approvals/${approvalId}/${decision}`, { note: '' }),
      );
      const task = asRecord(answer.continuation_task);
      return {
        status: text(asRecord(answer.approval).status).toLowerCase(),
        /** The run that continues the work. */
        runId: firstText(
          answer.live_run_id,
          asRecord(task.metadata).run_id,
          task.run_id,
          asRecord(answer.execution).run_id,
        ),
      };
    },

    /** How many pages an app has for its visitors. */
    async countPages(appId: string) {
      const answer = await ctx.get(route`/api/appfiles/tree?t=${Date.now()}`, { 'X-App-Id': appId });
      const pages = Object.keys(asRecord(asRecord(answer).pages));
      return pages.filter((name) => /\.[jt]sx?$/.test(name) && !/^(Studio\.|_SeedData_\.)/.test(name)).length;
    },
  };
}

const readMessages = (answer: unknown) => listIn(answer, 'messages').flatMap((one) => readMessage(one) ?? []);

function readSummary(entry: unknown): Summary | undefined {
  const { id, title } = asRecord(entry);
  return text(id) ? { id: text(id), title: text(title) } : undefined;
}
