import { h } from '../../shared/h.ts';
import { agentsBelow } from '../card-menu/agents-below.ts';
import { roleOf, sayName } from '../live-model/agent-words.ts';
import { S } from '../live-model/store.ts';
import { shortName } from '../page/text.ts';
import { collator } from '../words/language.ts';
import { t } from '../words/words.ts';

/** Options for an agent's parent: none, or any other agent that isn't somewhere below this one. */
export function parentOptions(agentId = '') {
  const below = agentsBelow(agentId);
  const agents = S.vis
    .filter(({ id }) => id !== agentId && !below.has(id))
    .sort((one, other) => collator.compare(sayName(one), sayName(other)));
  return [
    h('option', { value: '' }, t('ag_noMgr')),
    ...agents.map((agent) =>
      h(
        'option',
        { value: agent.id },
        roleOf(agent) ? `${sayName(agent)} · ${shortName(agent.name)}` : sayName(agent),
      ),
    ),
  ];
}
