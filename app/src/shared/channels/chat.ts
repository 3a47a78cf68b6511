// The messages about chats with agents: the runs that they start, the composer, and the files that a run leaves behind.
import type { BrowserInputAction, Depth, ModelChoice } from '../records/agent.ts';
import type {
  AttachResult,
  ChatStartInput,
  ChatStartResult,
  ConversationUsage,
  SteerResult,
} from '../records/chat.ts';
import type { ArtifactList, DownloadRequest, DownloadResult, MediaResult, Opened } from '../records/media.ts';
import type { PendingApproval } from '../records/waiting.ts';
import type {
  FollowedEvent,
  FollowReason,
  FollowView,
  RunContinued,
  RunPhase,
  RunSettled,
  RunSummary,
} from '../run-events.ts';
import { asks, tells } from './row.ts';

type InConversation = [agentId: string, conversationId: string];

export const requests = {
  sendChat: asks<[agentId: string, payload: ChatStartInput], ChatStartResult>().inBusiness('chat:send'),
  uploadAttachment: asks<
    [
      agentId: string,
      filename: string,
      mime: string,
      buf: ArrayBuffer | Uint8Array<ArrayBuffer>,
      options?: { forMessage?: unknown; uploadId?: string },
    ],
    AttachResult
  >().inBusiness('attach:upload', {
    send: (agentId, filename, mime, buf, options) => [
      agentId,
      filename,
      mime,
      // anything else is passed on unchanged: for a number, `new Uint8Array` would make a file of that many zeros
      buf instanceof ArrayBuffer ? new Uint8Array(buf) : buf,
      { forMessage: Boolean(options?.forMessage), ...(options?.uploadId && { uploadId: options.uploadId }) },
    ],
  }),
  /** Ends the upload to which the page gave this id. */
  cancelAttachment: asks<[uploadId: string], void>().on('attach:cancel'),
  /** Returns a picture of the screen as a data address. */
  screenCapture: asks<[], string>().on('screen:capture'),

  steerRun: asks<
    [agentId: string, runId: string, note: string, id?: string, conversation?: string],
    SteerResult
  >().inBusiness('runs:steer'),
  cancelRun: asks<[agentId: string, runId: string]>().inBusiness('runs:cancel'),
  followRun: asks<[...InConversation, runId?: string, reason?: FollowReason], FollowView>().inBusiness(
    'runs:follow',
  ),
  unfollowRun: asks<InConversation, boolean>().on('runs:unfollow'),
  activeRuns: asks<[], FollowView[]>().on('runs:active'),
  runningWork: asks<[agentIds: string[]], { runs: RunSummary[]; failed: string[] }>().inBusiness(
    'runs:running',
  ),

  /**
   * Pending approvals of one agent or of all, at most `most`. A shorter list may be incomplete too, since the platform
   * has a limit of its own.
   */
  listApprovals: asks<
    [agentId?: string, lang?: string, most?: number],
    { approvals?: PendingApproval[] }
  >().inBusiness('approvals:list'),
  decideApproval: asks<
    [approvalId: string, decision: 'approve' | 'reject', note?: string, anyBusiness?: unknown],
    { live_run_id?: string }
  >().inBusiness('approvals:decide', {
    send: (approvalId, decision, note, anyBusiness) => [approvalId, decision, note, anyBusiness === true],
  }),

  composerSuggest: asks<
    [
      agentId: string,
      text: string,
      lang: string,
      recent?: { role: string; content: string }[],
      surface?: 'core' | '',
    ],
    { suggestions: string[] }
  >().inBusiness('composer:suggest'),
  composerMentions: asks<
    [query: string, agentId?: string],
    {
      docs: { id: string; title: string; notebook: string }[];
      contacts: { id: string; name: string; detail: string }[];
    }
  >().inBusiness('composer:mentions'),
  composerModel: asks<[agentId: string], ModelChoice>().inBusiness('composer:model'),
  composerSetModel: asks<[agentId: string, model?: string], ModelChoice>().inBusiness('composer:set-model'),
  composerSetDepth: asks<[agentId: string, depth?: Depth], ModelChoice>().inBusiness('composer:set-depth'),
  composerUsage: asks<InConversation, ConversationUsage>().inBusiness('composer:usage'),
  composerContinueNew: asks<InConversation, { conversation_id?: string }>().inBusiness(
    'composer:continue-new',
  ),
  composerSkills: asks<
    [agentId: string, lang: string],
    {
      abilities: { label: string; prompt: string; icon: string }[];
      services: { label: string; provider: string }[];
    }
  >().inBusiness('composer:skills'),

  browserTakeover: asks<[agentId: string, on: boolean]>().inBusiness('browser:takeover'),
  browserInput: asks<[agentId: string, action: BrowserInputAction]>().inBusiness('browser:input'),

  mediaFetch: asks<[livePath: string, epoch?: unknown], MediaResult>().inBusiness('media:fetch'),
  listArtifacts: asks<[agentId: string, conversationId?: string], ArtifactList>().inBusiness(
    'artifacts:list',
  ),
  downloadArtifact: asks<[payload: DownloadRequest], DownloadResult>().inBusiness('artifact:download'),
  openArtifact: asks<[savedPath: string], Opened>().on('artifact:open'),
  showArtifact: asks<[savedPath: string], Opened>().on('artifact:show'),
};

export const events = {
  onRunEvent: tells<[FollowedEvent]>().on('run:event'),
  onRunPhase: tells<[RunPhase]>().on('run:phase'),
  onRunSettled: tells<[RunSettled]>().on('run:settled'),
  onRunContinued: tells<[RunContinued]>().on('run:continued'),
  /** A message is being sent that was written in the launcher, not in the main window. `messagesLeaving` returns it. */
  onMessageLeaves: tells<[id: string]>().on('message:leaves'),
  onApprovalsChanged: tells<[{ count: number; approvals: PendingApproval[] }]>().on('approvals:changed'),
  onOpenApproval: tells<[approval: PendingApproval]>().on('open-approval'),
};
