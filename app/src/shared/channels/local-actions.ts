// The messages about what agents may do on this computer, what they did, and the folders they work in.
import type {
  ActionDone,
  ActionServiceState,
  ControlSession,
  ControlStateUpdate,
  BackgroundCommand,
  CommandOutput,
  PageViewed,
} from '../records/action.ts';
import type { ActivityQuery, ListedActivity } from '../records/activity.ts';
import type {
  AnswerReceipt,
  ApprovalState,
  LongText,
  LocalWaiting,
  OwnerAnswer,
  SignInCard,
} from '../records/approval.ts';
import type { ListedFeature } from '../records/basics.ts';
import type { LocalAiOverview } from '../records/local-ai.ts';
import type { FolderAccess, NewRule, PermissionMode, PolicyView } from '../records/permission.ts';
import type {
  CheckpointSummary,
  ConfirmedFile,
  RestorePreview,
  RestoreRefusal,
  RestoreResult,
} from '../records/restore.ts';
import type { VideoProgress } from '../records/video.ts';
import type {
  BroughtBack,
  CopyClosed,
  CopyState,
  WorkAnswer,
  WorkChanges,
  WorkDifference,
  WorkUndone,
  WorkView,
} from '../records/work.ts';
import { asks, tells, type AskedBy } from './row.ts';

type ControlOptions = { supported: boolean; ui_automation: boolean };

const mainWindowElse = <Answer>(answer: Answer): { askedBy: AskedBy<Answer> } => ({
  askedBy: { page: 'main-window', refusal: { answer } },
});

const asksOfWork = <Values extends unknown[], Answer>() =>
  asks<[agentId: string, conversationId: string, ...values: Values], WorkAnswer<Answer>>();

export const requests = {
  permissionsGet: asks<[], PolicyView>().on('permissions:get'),
  permissionsSetMode: asks<
    [mode: PermissionMode, opts?: { hours?: number; agentId?: string }],
    PolicyView
  >().on('permissions:set-mode'),
  permissionsAddFolder: asks<
    [opts?: { access?: FolderAccess; agentId?: string }],
    PolicyView & { cancelled?: boolean; error?: string }
  >().on('permissions:add-folder'),
  permissionsFolderAccess: asks<[id: string, access: FolderAccess], PolicyView>().on(
    'permissions:folder-access',
  ),
  permissionsRemoveFolder: asks<[id: string], PolicyView>().on('permissions:remove-folder'),
  permissionsAddRule: asks<[rule: NewRule], PolicyView>().on('permissions:add-rule'),
  permissionsRemoveRule: asks<[id: string], PolicyView>().on('permissions:remove-rule'),
  permissionsSetConfine: asks<[on: boolean], PolicyView>().on('permissions:set-confine'),
  permissionsBeginAnew: asks<[], PolicyView>().on('permissions:begin-anew'),

  approvalState: asks<[], ApprovalState>().on('approval:state'),
  approvalText: asks<[id: string, name: LongText, from: number], string>().on('approval:text'),
  // The handler decides who may answer, since that depends on where the card is shown.
  approvalAnswer: asks<[id: string, answer: OwnerAnswer], AnswerReceipt>().on('approval:answer'),
  approvalResize: asks<[height: number], boolean>().on('approval:resize'),
  approvalHost: asks<[], ApprovalState | null>().on('approval:host', mainWindowElse(null)),
  approvalFocus: asks<[], boolean>().on('approval:focus'),

  localSigninOpen: asks<[id: string], boolean>().on('local-signin:open', mainWindowElse(false)),
  localSigninClose: asks<[id: string], boolean>().on('local-signin:close', mainWindowElse(false)),
  localSigninList: asks<[], SignInCard[]>().on('local-signin:list', mainWindowElse([])),

  localAiOverview: asks<[], LocalAiOverview>().on('localai:overview'),
  localAiSetEnabled: asks<[on: boolean], boolean>().on('localai:set-enabled'),
  localAiAdd: asks<[program: { name: string; command: string; good_at?: string }], boolean>().on(
    'localai:add',
  ),
  localAiRemove: asks<[id: string], boolean>().on('localai:remove'),
  localAiSignIn: asks<[id: string], boolean>().on('localai:sign-in'),
  localAiStop: asks<[id: string], boolean>().on('localai:stop'),

  controlState: asks<[], ControlSession[]>().on('control:state'),
  controlStop: asks<[], boolean>().on('control:stop'),
  controlOptions: asks<[], ControlOptions>().on('control:options'),
  setControlOptions: asks<[next: { ui_automation?: boolean }], ControlOptions>().on('control:set-options'),

  featuresList: asks<[], { features: ListedFeature[] }>().on('features:list'),
  setFeature: asks<[name: string, value: boolean], void>().on('features:set'),

  checkpointList: asks<[], { points: CheckpointSummary[]; enabled: boolean }>().on('checkpoints:list'),
  checkpointPreview: asks<[id: string, kept?: string[]], RestorePreview | RestoreRefusal>().on(
    'checkpoints:preview',
  ),
  /** If `files` is missing, every changed file is restored. */
  checkpointRestore: asks<[id: string, files?: ConfirmedFile[]], RestoreResult | RestoreRefusal>().on(
    'checkpoints:restore',
  ),
  checkpointClear: asks<[], true>().on('checkpoints:clear'),

  activityList: asks<[opts?: ActivityQuery], { entries: ListedActivity[] }>().on('activity:list'),
  activityUndo: asks<[id: string, opts?: { force?: boolean }], WorkUndone>().on('activity:undo'),
  activityShow: asks<[target: string], boolean>().on('activity:show'),

  workView: asksOfWork<[], WorkView>().on('work:view'),
  workChoose: asksOfWork<[folder?: string], WorkView>().on('work:choose'),
  workFiles: asksOfWork<[], WorkView>().on('work:files'),
  /** Tells that a new conversation has got its final id. `from` is its temporary id. */
  workRenamed: asksOfWork<[from: string], WorkView>().on('work:renamed'),
  workLeave: asksOfWork<[file?: string], WorkView>().on('work:leave'),
  workChanges: asksOfWork<[], WorkChanges>().on('work:changes'),
  workDifference: asksOfWork<[file: string], WorkDifference | null>().on('work:difference'),
  workUndo: asksOfWork<[file: string, opts?: { force?: boolean }], WorkUndone>().on('work:undo'),
  /** Takes an undo back, so that the agent's change is there again. */
  workUndoBack: asksOfWork<[undoId: string, opts?: { force?: boolean }], WorkUndone>().on('work:undo-back'),
  workCopyOpen: asksOfWork<[], WorkView>().on('work:copy-open'),
  workCopyState: asksOfWork<[], CopyState | null>().on('work:copy-state'),
  workCopyBring: asksOfWork<[take: string[]], BroughtBack>().on('work:copy-bring'),
  workCopyClose: asksOfWork<[opts?: { discard?: boolean }], CopyClosed>().on('work:copy-close'),
  workCommands: asks<[], BackgroundCommand[]>().on('work:commands'),
  workCommandStop: asks<[id: string], boolean>().on('work:command-stop'),
};

export const events = {
  onActionsState: tells<[state: ActionServiceState]>().on('actions:state'),
  onActionDone: tells<[done: ActionDone]>().on('actions:done'),
  onCommandOutput: tells<[output: CommandOutput]>().on('command:output'),
  onPageViewed: tells<[view: PageViewed]>().on('page:viewed'),
  onPermissionsChanged: tells<[policy: PolicyView]>().on('permissions:changed'),
  onApprovalUpdate: tells<[state: ApprovalState]>().on('approval:update'),
  onApprovalReveal: tells<[card: { agent_id: string; conversation_id: string }]>().on('approval:reveal'),
  onLocalApprovals: tells<[waiting: LocalWaiting]>().on('approvals:local'),
  onLocalSignin: tells<[card: SignInCard]>().on('local-signin:update'),
  onControlState: tells<[control: ControlStateUpdate]>().on('control:state'),
  onVideoProgress: tells<[progress: VideoProgress]>().on('video:progress'),
};
