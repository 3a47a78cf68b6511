// Whom the message goes to: the manager first, then the agents of the open business.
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
/** Another one for each that is opened. */
let business = {};
/** For the listed agents. */
let calls: BusinessCalls | undefined;

/** Empty while no agent is listed. */
export const pickedAgent = () => picker().value;

/** Begins a conversation with an agent of the list, in its business. */
export const sendTo = (agentId: string, message: ChatStartInput) => calls!.sendChat(agentId, message);

export const rememberAgent = (agentId: string) => storeChoice(lastAgentKey, agentId);

/** Joins a reading that is under way. After a failure the list stays as it was. */
export function loadAgents(): Promise<void> {
  return (reading ??= readAgents(business).finally(() => (reading = undefined)));
}

/** Another business is open: a message waits for its agents, and never goes to one that was listed before. */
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

/** An agent that the owner has picked meanwhile stays picked, and the same list isn't built again under their hand. */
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
