// Names what started an agent's run, and the run's status. Tasks, triggers and flows have the same statuses.
import { t, type WordKey } from './lookup.ts';

const RUN_CHANNELS: Record<string, WordKey> = {
  agent_chat: 'run_ch_chat',
  agent_task: 'run_ch_task',
  whatsapp_cloud: 'run_ch_whatsapp',
  whatsapp: 'run_ch_whatsapp',
  approval_continuation: 'run_ch_after_approval',
  agent_team: 'run_ch_team',
  web_public: 'run_ch_website',
  agent_followup: 'run_ch_followup',
  agent_setup_wizard: 'run_ch_setup',
  agent_peer: 'run_ch_peer',
  agent_delegate: 'run_ch_delegate',
  email: 'run_ch_email',
  agent_email: 'run_ch_email',
};

const RUN_STATUSES: Record<string, WordKey> = {
  completed: 'activity_status_completed',
  done: 'activity_status_completed',
  succeeded: 'activity_status_completed',
  cancelled: 'activity_status_cancelled',
  error: 'activity_status_failed',
  failed: 'activity_status_failed',
  blocked: 'run_st_blocked',
  awaiting_approval: 'run_st_wait_approval',
  awaiting_user_input: 'run_st_wait_answer',
  running: 'run_st_running',
  pending: 'st_pending',
  queued: 'st_pending',
  active: 'st_active',
  paused: 'status_paused',
  skipped: 'st_skipped',
  review_incomplete: 'st_review',
};

/** What started a run, in words; empty for an unknown channel. */
export const runChannelText = (channel: unknown) => wordOf(RUN_CHANNELS, String(channel));

/** A run's status in words; empty for an unknown status. */
export const runStatusText = (status: unknown) => wordOf(RUN_STATUSES, String(status));

function wordOf(table: Record<string, WordKey>, name: string) {
  const key = Object.hasOwn(table, name) && table[name];
  return key ? t(key) : '';
}
