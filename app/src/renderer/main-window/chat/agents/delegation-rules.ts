// Which delegated work the sidebar shows, and how it is worded.
import type { Delegation } from '../../../../shared/records/agent.ts';
import { serverDate } from '../../../shared/platform-time.ts';

const DELEG_DONE_SHOWN_MS = 2 * 3600_000;
const MOST_SHOWN = 8;

/** Matches what the platform calls an agent without a name of its own that another agent has started as its helper. */
const GENERIC_NAME = /^(תת-סוכן|sub-?agent)/i;

export const isUnderWay = ({ live_state }: Delegation) =>
  live_state === 'working' || live_state === 'waiting';

/** The agent in whose conversation the work is done. */
export const doerOf = (work: Delegation) => work.delegate_agent_id || work.run_agent_id || '';

/**
 * The delegated work shown below an agent. `open` is the work that is open in the chat, which is listed even if it is
 * old.
 */
export function shownUnder(
  agentId: string,
  all: Delegation[],
  open: Delegation | undefined,
  now = Date.now(),
) {
  const isRecent = (work: Delegation) =>
    now - serverDate(work.finished_at || work.updated_at).getTime() < DELEG_DONE_SHOWN_MS;
  return all
    .filter((work) => work.parent_agent_id === agentId && !work.delegate_archived)
    .filter((work) => work === open || isUnderWay(work) || work.live_state === 'failed' || isRecent(work))
    .filter((work, index) => index < MOST_SHOWN || work === open);
}

/** The name of the agent that does the work (empty for a nameless helper), and the goal without a name at its start. */
export function wordsOf({ delegate_name, goal }: Delegation, parentName: string) {
  const given = delegate_name ?? '';
  const name = goal && GENERIC_NAME.test(given) ? '' : given;
  return { name, words: withoutName(goal ?? '', [name, given, parentName]) || name };
}

/** Removes a leading name only if it is a whole word and text remains after it. */
function withoutName(text: string, names: string[]): string {
  let rest = text.trim();
  for (const name of names.map((one) => one.trim())) {
    if (!name || rest.slice(0, name.length).toLowerCase() !== name.toLowerCase()) continue;
    const after = rest.slice(name.length);
    const words = after.replace(/^[\s:·\-–—|,]+/, '');
    if (words && words !== after) rest = words;
  }
  return rest;
}
