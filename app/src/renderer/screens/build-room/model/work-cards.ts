// Cards for the work of the builder (the build room's agent): one for each approval, job, delegation, result or run.
// Later events update the card.
import { asText } from '../../host/index.ts';
import { t, type RoomWord } from '../words.ts';
import type { Artifact } from './artifact.ts';
import { toolWord, type ToldEvent } from './event-words.ts';
import { firstText, text } from './fields.ts';
import { approves, asksApproval, asksOwner, hasEnded, rejects } from './status.ts';

export interface WorkCard {
  /** "approval:", "job:", "delegation:", "artifact:", "run:" or "event:" and an id. */
  id: string;
  kind: 'approval' | 'workflow' | 'delegation' | 'artifact' | 'run';
  /** The status of the last event, or the platform's answer to a decision, such as "approved". */
  status: string;
  title: string;
  subject: string;
  detail: string;
  progress?: number;
  runId: string;
  conversationId: string;
  capabilityId: string;
  childJobId: string;
  childJobType: string;
  approvalId: string;
  /** Whether the owner has approved or rejected the request, here or elsewhere. */
  isDecided: boolean;
  artifact?: Artifact;
  deepLink: string;
  terminal: boolean;
  updatedAt: string;
  lastEventId: string;
  lastEventType: string;
  steps: Step[];
  invitesToVideo: boolean;
  /** Why the owner's decision couldn't be sent. */
  decisionError: string;
  /** Why the job can't be read at the moment. */
  pollError: string;
  /** Set if the platform no longer lets the job be read, so that polling has stopped. */
  isUnwatched?: boolean;
}

export interface Step {
  id: string;
  title: string;
  detail: string;
  at: string;
  type: string;
  tool: string;
}

const KEPT_STEPS = 8;

/** Makes a card from an event. Returns undefined for an event without any id. */
function cardOf(event: ToldEvent): WorkCard | undefined {
  const { type, metadata, approvalId, childJobId, delegationId, runId, artifact } = event;
  const isApproval = !!approvalId || type.startsWith('approval_');
  const artifactId = firstText(
    ...(typeof artifact === 'object' ? [artifact.id, artifact.artifact_id] : []),
    metadata.artifact_id,
    event.id,
  );
  const names: [string, string | false | undefined][] = [
    ['approval', approvalId],
    ['job', childJobId],
    ['delegation', delegationId],
    ['artifact', artifact && artifactId],
    ['run', runId],
    ['event', event.id],
  ];
  const [name, id] = names.find(([, given]) => given) ?? [];
  if (!id) return undefined;

  const invitesToVideo = metadata.video_invite_required === true;
  let status: string = event.status;
  if (invitesToVideo) status = 'attention';
  if (isApproval && approves(type)) status = 'completed';
  if (isApproval && rejects(type)) status = 'rejected';
  if (artifact && type === 'tool_completed') status = 'completed';

  const isStep = event.title && !['working_heartbeat', 'run_state'].includes(type);
  const step: Step = {
    id: event.id,
    title: event.title,
    detail: event.message,
    at: event.occurredAt,
    type,
    tool: asText(metadata.tool),
  };
  return {
    id: `${name}:${id}`,
    kind: isApproval
      ? 'approval'
      : childJobId
        ? 'workflow'
        : delegationId
          ? 'delegation'
          : artifact
            ? 'artifact'
            : 'run',
    status,
    title: event.title,
    subject: event.subject ?? '',
    detail: event.message,
    progress: event.progress,
    runId,
    conversationId: event.conversationId,
    capabilityId: event.capabilityId,
    childJobId,
    childJobType: firstText(metadata.child_job_type, metadata.product_job_kind),
    approvalId,
    isDecided: isApproval && (approves(type) || rejects(type)),
    artifact,
    deepLink: event.deepLink,
    terminal: event.terminal || hasEnded(status),
    updatedAt: event.occurredAt,
    lastEventId: event.id,
    lastEventType: type,
    steps: isStep ? [step] : [],
    invitesToVideo,
    decisionError: '',
    pollError: '',
  };
}

function mergeCard(held: WorkCard, next: WorkCard): WorkCard {
  if (next.lastEventType === 'working_heartbeat')
    return { ...held, updatedAt: next.updatedAt || held.updatedAt };
  const staysEnded = held.terminal && !next.terminal && !asksOwner(next.status);
  const isSnapshot = next.lastEventType === 'run_state' && ['running', 'queued'].includes(next.status);
  const newer = (one: string, other: string) => (isSnapshot ? other || one : one || other);
  const hasLastWord = next.childJobId && next.terminal && next.lastEventType === 'child_job_completed';
  return {
    ...held,
    ...next,
    ...(staysEnded && { status: held.status, terminal: true }),
    title: newer(next.title, held.title),
    detail: hasLastWord ? next.detail : newer(next.detail, held.detail),
    subject: next.subject || held.subject,
    childJobType: next.childJobType || held.childJobType,
    artifact: next.artifact ?? held.artifact,
    deepLink: next.deepLink || held.deepLink,
    updatedAt: next.updatedAt || held.updatedAt,
    progress: next.progress ?? held.progress,
    invitesToVideo: held.invitesToVideo || next.invitesToVideo,
    isDecided: held.isDecided || next.isDecided,
    decisionError: held.decisionError,
    pollError: held.pollError,
    steps: [
      ...held.steps,
      ...next.steps.filter(({ id }) => !id || !held.steps.some((step) => step.id === id)),
    ].slice(-KEPT_STEPS),
  };
}

/** Updates the cards with the events, and adds cards for new work. What the owner has decided isn't asked again. */
export function withEvents(cards: WorkCard[], events: ToldEvent[]): WorkCard[] {
  const all = new Map(cards.map((card) => [card.id, card]));
  for (const event of events) {
    const next = cardOf(event);
    const held = next && all.get(next.id);
    if (!next || (held?.isDecided && asksApproval(event.type))) continue;
    all.set(next.id, held ? mergeCard(held, next) : next);
  }
  const asked = new Set(
    [...all.values()].flatMap(({ kind, approvalId, runId }) =>
      kind === 'approval' && approvalId ? [runId] : [],
    ),
  );
  // a run that waits for an approval is left out: the approval has a card of its own
  return [...all.values()].filter(
    ({ kind, status, runId }) => !(kind === 'run' && status === 'awaiting_approval' && asked.has(runId)),
  );
}

/** Whether the card only tells how the agent's answer progresses. The chat shows that as a line, see `turnPhrase`. */
export const isTurn = (card: WorkCard) =>
  card.kind === 'run' &&
  !card.approvalId &&
  !card.childJobId &&
  !card.artifact &&
  !card.deepLink &&
  !card.invitesToVideo;

export const shownCards = (cards: WorkCard[]) =>
  cards.filter((card) => !isTurn(card) || ['failed', 'error', 'blocked'].includes(card.status.toLowerCase()));

/** The platform's name for the work, else the title of its last event. */
export const cardName = ({ subject, title }: WorkCard) => subject || title;

const TROUBLED = ['awaiting_approval', 'awaiting_input', 'attention', 'failed', 'blocked'];
export const wantsAttention = ({ status }: WorkCard) => TROUBLED.includes(status);

export const canDecide = ({ approvalId, status }: WorkCard) => !!approvalId && status === 'awaiting_approval';

type BuildKind = 'website' | 'landing' | 'app';

export interface BuildView {
  /** "troubled" means that the build ended with errors or needs attention. */
  state: 'running' | 'done' | 'failed' | 'troubled';
  kind: BuildKind;
  title: string;
  detail: string;
  /** The label of the result's tab. */
  tab: string;
}

const BUILDS = ['app', 'website', 'landing', 'design-first'];

export const isBuild = ({ childJobId, childJobType, capabilityId }: WorkCard) =>
  !!childJobId && (childJobType === 'generation' || BUILDS.includes(capabilityId));

export const buildKind = (capabilityId: string): BuildKind =>
  capabilityId === 'website' || capabilityId === 'landing' ? capabilityId : 'app';

export function buildState({ status, terminal }: WorkCard): BuildView['state'] {
  const state = status.toLowerCase();
  if (['failed', 'error', 'blocked', 'cancelled', 'canceled', 'rejected'].includes(state)) return 'failed';
  if (['attention', 'completed_with_errors'].includes(state)) return 'troubled';
  return terminal || state === 'completed' ? 'done' : 'running';
}

/** The latest message of the job itself; empty if the card's latest event came from elsewhere, such as from the run. */
export const jobDetail = ({ lastEventType, detail }: WorkCard) =>
  ['child_job_progress', 'child_job_completed'].includes(lastEventType) ? detail : '';

export function buildView(card: WorkCard): BuildView | undefined {
  if (!isBuild(card)) return undefined;
  const [state, kind] = [buildState(card), buildKind(card.capabilityId)];
  const titles: Record<typeof state, RoomWord> = {
    running: `cr_wr_build_${kind}`,
    done: `cr_wr_ready_${kind}`,
    failed: 'cr_wr_build_failed',
    troubled: `cr_wr_tab_${kind}`,
  };
  return {
    state,
    kind,
    title: t(titles[state]),
    detail: state === 'done' ? '' : jobDetail(card),
    tab: t(`cr_wr_tab_${kind}`),
  };
}

const USING_TOOLS = [
  'tool_started',
  'tools_started',
  'tool_completed',
  'tools_completed',
  'subagent_activity',
];
const WRITING = [
  'finalizing_answer',
  'final_answer_from_tool_results',
  'delegation_synthesis_started',
  'agent_flow_synthesis_started',
];
const LONG_WAIT = 15_000;

/** What the agent is doing while the owner waits for its answer; perhaps empty. */
export function turnPhrase(cards: WorkCard[], waitedMs: number): string {
  const latest = cards
    .filter((card) => isTurn(card) && !card.terminal)
    .flatMap(({ steps }) => steps)
    .reduce<Step | undefined>((last, step) => (last && step.at < last.at ? last : step), undefined);
  const tool = text(latest?.tool);
  if (latest && tool && USING_TOOLS.includes(latest.type))
    return tool.startsWith('agents.platform_') ? t('cr_wr_doing_platform') : toolWord(tool);
  if (latest && WRITING.includes(latest.type)) return t('cr_wr_doing_writing');
  return waitedMs >= LONG_WAIT ? t('cr_wr_doing_long') : '';
}
