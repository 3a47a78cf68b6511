// What the owner reads in place of the platform's event types, tool names and codes.
import { asText } from '../../host/index.ts';
import { t, type RoomWord } from '../words.ts';
import type { Fields } from './fields.ts';
import type { RoomEvent } from './room-event.ts';

const wordsOf = (rows: [RoomWord, string][]) =>
  new Map(rows.flatMap(([word, names]) => names.split(' ').map((name) => [name, word] as const)));

const TITLES = wordsOf([
  [
    'w:agentProgress.status.queued',
    'run_accepted background_continuation_ready delegation_review_queued delegation_batch_review_queued',
  ],
  [
    'w:agentProgress.status.running',
    'run_started tool_loop_continuing durable_graph_parent_tool_guarded run_steered grace_step_granted task_started task_progress background_continuation_started agent_flow_started agent_flow_updated agent_flow_step_updated delegation_started delegation_recovered approval_continuation_resumed task_flow_resumed_after_approval required_tool_gap_warning required_tool_gap_enforced',
  ],
  [
    'w:agentProgress.status.pending',
    'tool_pending tool_loop_limit_reached durable_graph_control_barrier credit_budget_reached run_pending delegation_deferred delegation_pending',
  ],
  [
    'w:agentProgress.status.retrying',
    'engine_retry_empty task_retry_scheduled task_retrying delegation_retry_scheduled agent_flow_synthesis_retry_scheduled',
  ],
  [
    'w:agentProgress.status.blocked',
    'durable_graph_cancel_failed task_completion_contract_blocked task_internal_binding_rejected run_blocked task_blocked agent_flow_blocked agent_flow_step_blocked delegation_blocked required_tool_gap_blocked',
  ],
  ['cr_wr_st_failed', 'tool_error task_dead_lettered run_error run_failed task_error delegation_error'],
  [
    'w:agentProgress.status.cancelled',
    'durable_graph_cancelled run_cancelled run_cancel_requested agent_flow_cancelled',
  ],
  [
    'w:agentProgress.status.completed',
    'tool_completed final_answer_ready run_completed task_completed delegation_completed agent_flow_completed',
  ],
  ['w:agentProgress.status.skipped', 'agent_flow_step_skipped'],
  [
    'w:agentProgress.status.awaitingApproval',
    'awaiting_approval approval_requested delegation_waiting_for_approval',
  ],
  [
    'w:agentProgress.status.awaitingInput',
    'awaiting_user_input user_input_requested delegation_waiting_for_input',
  ],
  [
    'w:agentProgress.status.synthesizing',
    'engine_continue_truncated finalizing_answer final_answer_from_tool_results delegation_synthesis_started agent_flow_synthesis_started',
  ],
  ['w:agentProgress.event.stillWorking', 'working_heartbeat'],
  ['w:agentProgress.event.subagentWorking', 'subagent_activity'],
  ['w:agentProgress.event.engineStarted', 'engine_started'],
  ['w:agentProgress.event.engineCompleted', 'engine_completed'],
  ['w:agentProgress.event.modelFallback', 'model_fallback'],
  ['w:agentProgress.event.actionsPlanned', 'actions_planned'],
  ['w:agentProgress.event.usingTools', 'tools_started tools_completed tool_started'],
  ['w:agentProgress.event.connectionRequired', 'tool_needs_connection awaiting_connection'],
  ['w:agentProgress.event.executionPlan', 'execution_plan'],
  ['w:agentProgress.event.adjustingApproach', 'no_progress_detected repeat_failure_hint repeat_target_hint'],
  ['w:agentProgress.event.workflowAccepted', 'durable_graph_handoff'],
  ['w:agentProgress.event.outcomeEvaluated', 'outcome_evaluated'],
  ['w:agentProgress.event.activity', 'security_egress_blocked audience_egress_blocked'],
  ['w:agentProgress.event.routingSelected', 'adaptive_routing_selected'],
  ['w:agentProgress.event.stepAssigned', 'agent_flow_step_assigned'],
  ['w:agentProgress.event.checkpointSaved', 'agent_flow_checkpoint_saved'],
  ['w:agentProgress.event.stepRerouted', 'agent_flow_step_rerouted'],
]);

/** Words for the status of an event, used if the event's type has no words. */
const STATES = wordsOf([
  ['w:agentProgress.status.running', 'running active'],
  ['w:agentProgress.status.completed', 'completed ok'],
  ['w:agentProgress.status.queued', 'queued'],
  ['w:agentProgress.status.pending', 'pending'],
  ['w:agentProgress.status.retrying', 'retrying'],
  ['w:agentProgress.status.blocked', 'blocked'],
  ['cr_wr_st_failed', 'error failed'],
  ['w:agentProgress.status.cancelled', 'cancelled'],
  ['w:agentProgress.status.awaitingApproval', 'awaiting_approval needs_approval'],
  ['w:agentProgress.status.awaitingInput', 'awaiting_user_input awaiting_input needs_input'],
]);

const TOOLS = wordsOf([
  ['w:agentProgress.tool.webSearch', 'web.search'],
  ['w:agentProgress.tool.webPage', 'web.fetch'],
  ['w:agentProgress.tool.memory', 'memory.write'],
  [
    'w:agentProgress.doing.memory',
    'memory.read brain.search conversation.search agents.conversations search_chat_history',
  ],
  [
    'w:agentProgress.tool.email',
    'email.account.status email.send email.test sender.email sender.email.delete',
  ],
  [
    'w:agentProgress.tool.media',
    'image.generate image.edit video.generate audio.generate music.generate slideshow.generate',
  ],
  [
    'w:agentProgress.tool.document',
    'document.create business.report document.spreadsheet spreadsheet.create document.slides presentation.create',
  ],
  [
    'w:agentProgress.tool.delegation',
    'agent.delegate agent.delegate_batch team.fanout team.delegate team.ask team.handoff team.consult_owner',
  ],
  ['w:agentProgress.doing.teamCheck', 'team.list team.member.get'],
  [
    'w:agentProgress.tool.agentOperations',
    'agent.tools.request agent.tools.effective_request notify.owner notify_owner agent.input.request agent.approval.list agent.tools.effective agent.health agent.self_check agent.debug.bundle agent.skills capability.create capability.list capability.run',
  ],
  [
    'w:agentProgress.doing.data',
    'zevovozo.mcp.read zevovozo.mcp.manifest data.list data.get data.query apps.list app.records.read record.count screen.list crm.read audience.list audience.query',
  ],
  ['w:agentProgress.tool.appBuild', 'zevovozo.mcp.build zevovozo.mcp.job_status zevovozo.publish'],
  [
    'w:agentProgress.tool.backgroundWork',
    'agent.task.list agent.task.create agent.task.update agent.task.cancel agent.task.run_now agent.goal.list agent.goal.start agent.goal.update agent.goal.complete agent.goal.cancel agent.flow.list agent.flow.start agent.flow.update agent.flow.complete agent.flow.cancel',
  ],
  ['w:agentProgress.tool.data', 'data.create data.update data.delete audience.campaign.draft'],
  [
    'w:agentProgress.tool.calendar',
    'calendar.list calendar.create calendar.delete meeting.create meeting.list meeting.summary',
  ],
  ['w:agentProgress.doing.planning', 'agent.activity.list agent.plan agent.critique connections.guide'],
]);

/** When work has ended, the platform may send one of these codes instead of a message. */
const CODES = wordsOf([
  ['w:agentProgress.code.dependencyUnmet', 'dependency_unmet'],
  ['w:agentProgress.code.parentClosed', 'parent_closed'],
  ['w:agentProgress.code.managerUnavailable', 'manager_unavailable'],
  ['w:agentProgress.code.allChildrenCancelled', 'all_children_cancelled'],
  ['w:agentProgress.code.resultPastWindow', 'result_past_window'],
  ['w:agentProgress.code.childEndedUnfinished', 'child_ended_unfinished'],
  ['w:agentProgress.code.approvedActionsRan', 'all_approved_actions_executed'],
  ['w:agentProgress.code.approvedActionFailed', 'approved_action_failed'],
  ['w:agentProgress.code.approvalNotCarriedOut', 'approval_resolved_without_execution'],
  ['w:agentProgress.code.approvalNotFound', 'approval_not_found'],
]);

/** Event types whose messages are meant for the owner; all others are meant for the agent. */
const TOLD = new Set(
  'tool_error run_error run_failed task_error task_dead_lettered delegation_error run_blocked task_blocked agent_flow_blocked agent_flow_step_blocked delegation_blocked task_completion_contract_blocked required_tool_gap_blocked approval_requested user_input_requested delegation_waiting_for_approval delegation_waiting_for_input'.split(
    ' ',
  ),
);

const STATUS_WORDS = wordsOf([
  ['w:agentProgress.status.queued', 'queued pending'],
  ['cr_wr_st_waiting', 'waiting'],
  ['w:agentProgress.status.running', 'running executing'],
  ['w:agentProgress.status.completed', 'completed'],
  ['cr_wr_st_issues', 'completed_with_errors'],
  ['cr_wr_st_approved', 'approved'],
  ['cr_wr_st_failed', 'failed error'],
  ['w:agentProgress.status.cancelled', 'cancelled'],
  ['w:agentProgress.status.blocked', 'blocked'],
  ['cr_wr_st_rejected', 'rejected'],
  ['w:agentProgress.status.awaitingApproval', 'awaiting_approval'],
  ['w:agentProgress.status.awaitingInput', 'awaiting_input'],
  ['cr_wr_st_attention', 'attention'],
]);

export const statusWord = (status: string) => t(STATUS_WORDS.get(status.toLowerCase()) ?? 'cr_wr_st_unknown');

export const toolWord = (tool: string) => t(TOOLS.get(tool.trim()) ?? 'w:agentProgress.tool.working');

const typeOf = ({ event_type, eventType, type }: Fields) =>
  (asText(event_type) || asText(eventType) || asText(type)).toLowerCase();

export function eventTitle({ raw, metadata }: Pick<RoomEvent, 'raw' | 'metadata'>): string {
  const type = typeOf(raw);
  const state = asText(raw.status).toLowerCase();
  const neutral = STATES.get(type === 'run_finalized' ? state || 'completed' : state);
  const toolState = TOOL_STATES.get(type);
  const tool = asText(metadata.tool).trim();
  if (toolState && tool) return `${toolWord(tool)} · ${t(toolState)}`;
  return t((type !== 'run_finalized' && TITLES.get(type)) || neutral || 'w:agentProgress.event.activity');
}

const TOOL_STATES = wordsOf([
  ['w:agentProgress.status.running', 'tool_started subagent_activity'],
  ['w:agentProgress.status.completed', 'tool_completed'],
  ['w:agentProgress.status.pending', 'tool_pending'],
  ['cr_wr_st_failed', 'tool_error'],
]);

const LONGEST = 800;

export function eventMessage({ raw, metadata }: Pick<RoomEvent, 'raw' | 'metadata'>): string {
  const kind = asText(metadata.message_kind).toLowerCase();
  const isDetail = ['error_detail', 'attention_detail'].includes(kind);
  if (['progress_copy', 'redundant_progress'].includes(kind)) return '';
  if (!isDetail && !TOLD.has(typeOf(raw))) return '';
  const message = asText(raw.message);
  const code = CODES.get(message);
  if (code) return t(code);
  return message
    .replace(/[\0-\x1f\x7f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST);
}

/** An event with words for the owner. `subject` is the title that the platform gave the event; `title` is ours. */
export interface ToldEvent extends RoomEvent {
  subject?: string;
}

export function inOwnersWords(event: RoomEvent): ToldEvent {
  const isWaiting = event.status === 'waiting';
  return {
    ...event,
    subject: event.title,
    title: isWaiting ? t('cr_wr_st_waiting') : eventTitle(event),
    message: isWaiting ? t('cr_wr_waiting_detail') : eventMessage(event),
  };
}
