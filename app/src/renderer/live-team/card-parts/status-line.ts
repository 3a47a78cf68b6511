// What a card says about its agent's work: the status chip, the line below it, and the label for screen readers.
import { fill, h } from '../../shared/h.ts';
import { forAgent } from '../live-model/agent-words.ts';
import { lastActivity, passiveTicker } from '../live-model/event-lines.ts';
import type { Agent } from '../live-model/records.ts';
import { bucketOf, isWorkingSt, type Status } from '../live-model/status-names.ts';
import { liveOf, statusOf } from '../live-model/statuses.ts';
import { agentKey, S, type NodeKey } from '../live-model/store.ts';
import { waitItems } from '../live-model/wait-items.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { clip } from '../page/text.ts';
import { relTime } from '../words/relative-time.ts';
import { t, tKey } from '../words/words.ts';

export const statusWord = (status: Status, agent?: Agent) => forAgent(agent, tKey(`s_${status}`));

export function setChip(chip: HTMLElement, status: Status, agent?: Agent) {
  const label = statusWord(status, agent);
  fill(chip, ico(status), h('span.lb', label));
  chip.title = label;
}

interface TickerLine {
  text: string;
  /** True if the line describes work that is going on. */
  live: boolean;
}

const still = (text: string): TickerLine => ({ text, live: false });

export const waitWords = { credits: 'wt_isCredits', stop: 'wt_isStop', ask: 'tk_input' } as const;

export function tickerFor(key: NodeKey, agent: Agent, status: Status): TickerLine {
  const told = liveOf(key)?.ticker;
  if (told && told !== statusWord(status, agent))
    return { text: told, live: isWorkingSt(status) || status === 'queued' || status === 'done' };
  if (isWorkingSt(status)) return { text: passiveTicker(agent), live: true };
  const ops = S.ops.get(agent.id);
  if (status === 'error')
    return still(clip(ops?.last_error, 140) || t('openItems', { n: ops?.needs_attention_count ?? 0 }));
  if (status === 'attention') {
    if (ops?.pending_approvals) return still(t('approvalsN', { n: ops.pending_approvals }));
    const [first] = waitItems(agent.id);
    return still(first ? t(waitWords[first.kind]) : '');
  }
  if (status === 'ongoing') return still(t('openItems', { n: ops?.ongoing_count || (ops?.open_count ?? 0) }));
  const last = status === 'off' ? 0 : lastActivity(agent.id);
  return still(last ? t('lastActive', { when: relTime(last) }) : '');
}

/** The agent's runs that are going on, newest first. */
export const opsRuns = (id: string) =>
  (S.ops.get(id)?.runs ?? [])
    .filter((run) => run.id && ['running', 'queued'].includes(run.status))
    .sort((one, other) => (one.created_at < other.created_at ? 1 : -1));

export const agentBusy = (id: string) =>
  [...S.missions.values()].some((mission) => mission.agentId === id && !mission.finished) ||
  opsRuns(id).length > 0;

const agentWaits = (id: string) =>
  ['approval', 'input'].includes(statusOf(agentKey(id))) ||
  (S.ops.get(id)?.pending_approvals ?? 0) > 0 ||
  waitItems(id).some(({ convId }) => convId);

export const agentFailed = (id: string) => bucketOf(statusOf(agentKey(id))) === 'error';

/** True if the agent works, waits for the owner or has failed, so that its conversation is worth opening. */
export const hasNews = (id: string) => agentBusy(id) || agentWaits(id) || agentFailed(id);

/** The card's label for screen readers, which also says what Enter does. */
export function nodeAriaFor({ id, name }: Agent, status: string): string {
  return !convLocal() && hasNews(id)
    ? `${name}. ${status}. ${t('ar_open')}`
    : t('nodeAria', { name, status });
}
