// How the status of runs and tools is judged, and how their texts are shortened.

/** The outcomes of a tool that count as success. Any other outcome, or none, counts as failure. */
export const OK_STATES = new Set(
  `ok success succeeded completed sent executed done accepted started queued scheduled created updated running
  published saved deleted`.split(/\s+/),
);

const GOOD = ['completed', 'done', 'succeeded'];
const WAITING = ['blocked', 'awaiting_approval', 'awaiting_user_input', 'pending', 'running', 'queued'];

export const toneOf = (status = '') =>
  GOOD.includes(status) ? 'good' : WAITING.includes(status) ? 'waiting' : 'bad';

/**
 * Whether the log shows the text that started a run. The runs of these channels are started by a text that the platform
 * has written, which isn't shown.
 */
export const showsTrigger = (channel = '') =>
  !['agent_task', 'approval_continuation', 'agent_heartbeat'].includes(channel);

export const plainReply = (markdown: string) => markdown.replace(/\*\*|__|`/g, '').replace(/^#+[ \t]*/gm, '');

export const detailText = (detail: Record<string, unknown>) =>
  Object.entries(detail)
    .map(([name, value]) => `${name}=${typeof value === 'object' ? JSON.stringify(value) : value}`)
    .join(' · ');
