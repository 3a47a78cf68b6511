// Whether an agent proposes a plan before it does anything. Each conversation keeps its own setting. The latest choice
// applies to new conversations.
import { storeChoice, storedChoice } from '../../../../shared/stored-choices.ts';
import { onRenamed } from '../../../ground/place/index.ts';

interface Plans {
  usual: boolean;
  /** The settings by conversation key, with the latest choice last. */
  own: [conversation: string, isOn: boolean][];
}

const mostOwn = 200;
const keyOf = (agentId: string) => `qv.composer.plan.${agentId}`;

function read(agentId: string): Plans {
  const stored = storedChoice(keyOf(agentId));
  if (!stored || stored === '1') return { usual: stored === '1', own: [] }; // "1" is from an earlier version
  try {
    return JSON.parse(stored) as Plans;
  } catch {
    return { usual: false, own: [] };
  }
}

const write = (agentId: string, { usual, own }: Plans) =>
  storeChoice(
    keyOf(agentId),
    usual || own.length ? JSON.stringify({ usual, own: own.slice(-mostOwn) }) : null,
  );

const ownOf = ({ own }: Plans, conversation: string) => own.find(([key]) => key === conversation)?.[1];
const without = ({ own }: Plans, ...conversations: string[]) =>
  own.filter(([key]) => !conversations.includes(key));

export function isPlanned(agentId: string, conversation: string): boolean {
  const plans = read(agentId);
  return ownOf(plans, conversation) ?? plans.usual;
}

export function choosePlan(agentId: string, conversation: string, isOn: boolean) {
  const own = without(read(agentId), conversation);
  write(agentId, { usual: isOn, own: conversation ? [...own, [conversation, isOn]] : own });
}

/** Stores the setting when a message is sent, so that later choices in other conversations don't change it. */
export function keepPlan(agentId: string, conversation: string) {
  const plans = read(agentId);
  if (!conversation || ownOf(plans, conversation) !== undefined) return;
  write(agentId, { ...plans, own: [...plans.own, [conversation, plans.usual]] });
}

export function startPlanMode() {
  onRenamed(({ agentId, from, to, isJoined }) => {
    const plans = read(agentId);
    const before = isPlanned(agentId, from);
    // a message sent in a new conversation may have joined an existing one: plan mode stays on if either had it on
    const isOn = before || (isJoined === true && isPlanned(agentId, to));
    const own = without(plans, from, to);
    write(agentId, to ? { ...plans, own: [...own, [to, isOn]] } : { usual: isOn, own });
  });
}
