// Short descriptions of a run's events, and of agents' work that wasn't started by a command from this page.
import { serverMs } from '../../shared/platform-time.ts';
import { clip, shortName, str } from '../page/text.ts';
import { LANG } from '../words/language.ts';
import { toolErrorLine, toolLine, toolName } from '../words/tool-names.ts';
import { t, type CanvasWord } from '../words/words.ts';
import { nowRef } from './clock.ts';
import type { Agent, RunEvent } from './records.ts';
import { S } from './store.ts';

/** Events that end a run. */
export const TERMINAL_EV: ReadonlySet<string> = new Set([
  'run_completed',
  'run_failed',
  'run_error',
  'run_cancelled',
  'run_blocked',
]);

const lines: Record<string, CanvasWord> = {
  run_accepted: 'tk_received',
  agent_chat_task_queued: 'tk_received',
  task_started: 'tk_started',
  run_started: 'tk_started',
  engine_started: 'tk_reading',
  adaptive_routing_selected: 'tk_planning',
  engine_completed: 'tk_planning',
  actions_planned: 'tk_planning',
  tools_started: 'tk_tools',
  tool_loop_continuing: 'tk_continuing',
  delegation_planned: 'tk_splitting',
  delegation_retry_scheduled: 'tk_retry',
  delegation_batch_review_queued: 'tk_reviewing',
  delegation_review_queued: 'tk_reviewing',
  run_pending: 'tk_reviewing',
  finalizing_answer: 'tk_summarizing',
  final_answer_ready: 'tk_answer',
  outcome_evaluated: 'tk_checking',
  assistant_stream_delta: 'tk_writing',
  assistant_stream_start: 'tk_writing',
  run_completed: 'tk_done',
  run_failed: 'tk_failed',
  run_error: 'tk_failed',
  run_blocked: 'tk_blocked',
  run_cancelled: 'tk_cancelled',
  awaiting_approval: 'tk_approval',
  awaiting_user_input: 'tk_input',
  task_flow_status_changed: 'tk_coord',
};

/** Events that get no description, because they are shown in another way or mean nothing to the owner. */
const NOISE = new Set([
  'semantic_reply_guard_evaluated',
  'outgoing_execution_offer_attested',
  'checkpoint_written',
  'working_heartbeat',
  'assistant_stream_end',
  'assistant_message_persisted',
  'task_completed',
  'task_blocked',
  'tool_pending',
  'tools_completed',
  'tool_completed',
  'grounding_answer_review',
  'delegation_wave_skipped',
  'context_ack',
  'run_incident_asserted_action_without_action',
  'delegation_queued',
  'delegation_started',
  'delegation_completed',
  'delegation_error',
  'delegation_blocked',
]);

const hasHebrew = (text: string) => /[\u0590-\u05ff]/.test(text);

/** A short description of an event; empty if it needs none or its title isn't in the page's language. */
export function eventLabel({ event_type, title, metadata }: RunEvent): string {
  const word = lines[event_type];
  if (word) return t(word);
  if (event_type === 'tool_started') return toolLine(toolName(metadata.tool, title));
  if (event_type === 'tool_error') return toolErrorLine(toolName(metadata.tool, title));
  if (event_type === 'subagent_activity') {
    const name = shortName(metadata.subagent_name);
    return name ? `${name}: ${toolName(metadata.tool, '')}` : clip(title, 120);
  }
  if (NOISE.has(event_type) || hasHebrew(title) !== (LANG === 'he')) return '';
  return clip(title, 120);
}

const LOOK_BACK = 30 * 60_000;

export function passiveTicker({ id }: Agent): string {
  for (const event of S.ops.get(id)?.events ?? []) {
    const { event_type, created_at } = event;
    if (nowRef() - serverMs(created_at) > LOOK_BACK) break;
    if (TERMINAL_EV.has(event_type) || event_type === 'task_completed') break;
    const line = eventLabel(event);
    if (line) return line;
  }
  return t('tk_working');
}

/** When the agent's newest event happened; 0 if there is none. */
export const lastActivity = (agentId: string) => serverMs(str(S.ops.get(agentId)?.events[0]?.created_at));
