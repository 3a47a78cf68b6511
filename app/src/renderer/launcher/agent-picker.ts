// The list from which the owner chooses the agent who gets the launcher's message: the agent manager first, then the
// other agents of the open business.
import type { BusinessCalls } from '../../shared/channels.ts';
import type { ChatStartInput } from '../../shared/records/chat.ts';
import { plainAgentName } from '../shared/agent-name.ts';
import { $, el } from '../shared/element.ts';
import { qv2, qv2In } from '../shared/qv2.ts';
import { storeChoice, storedChoice } from '../shared/stored-choices.ts';
import { t } from '../words/lookup.ts';

const lastAgentKey = 'qve2_launcher_agent';
const picker = () => $<HTMLSelectElement>('launcher-agent');

let reading: Promise<void> | undefined;
/** A new object whenever another business is opened, to recognise agents that were read for the previous one. */
let business = {};
/** The functions that make requests for the business whose agents are listed. */
let calls: BusinessCalls | undefined;

/** The id of the selected agent; empty while none is listed. */
export const pickedAgent = () => picker().value;

/** Starts a conversation with a listed agent, in that agent's business. */
export const sendTo = (agentId: string, message: ChatStartInput) => calls!.sendChat(agentId, message);

export const rememberAgent = (agentId: string) => storeChoice(lastAgentKey, agentId);

/** Reads the agents, or waits for a read that is under way. If the reading fails, the list stays as it was. */
export function loadAgents(): Promise<void> {
  return (reading ??= readAgents(business).finally(() => (reading = undefined)));
}

/** Call this when another business is opened: messages then wait for its agents, and never go to the previous ones. */
export function forgetAgents() {
  business = {};
  reading = undefined;
  list([]);
}

async function readAgents(asked: object) {
  const own = qv2In(await qv2.openBusiness());
  const [{ agents: rows }, manager] = await Promise.all([
    own.operations(),
    own.ensureManager().catch(() => null),
  ]);
  if (asked !== business) return;
  calls = own;
  const options = (rows ?? []).flatMap(({ agent }) =>
    agent && agent.id !== manager?.agent_id ? [option(agent.id, () => agent.name || agent.id)] : [],
  );
  if (manager?.agent_id)
    options.unshift(option(manager.agent_id, () => plainAgentName(manager.name ?? '') || t('manager')));
  list(options);
}

function option(value: string, name: () => string) {
  return Object.assign(el('option', '', name), { value });
}

/** Updates the list and keeps the selected agent. An unchanged list isn't rebuilt, as the owner may have it open. */
function list(options: HTMLOptionElement[]) {
  const listed = picker();
  const signature = (all: HTMLOptionElement[]) => JSON.stringify(all.map(({ value, text }) => [value, text]));
  if (signature(options) === signature([...listed.options])) return;
  const wanted = [pickedAgent(), storedChoice(lastAgentKey)].find((id) =>
    options.some(({ value }) => value === id),
  );
  listed.replaceChildren(...options);
  listed.disabled = !options.length;
  if (wanted) listed.value = wanted;
}
