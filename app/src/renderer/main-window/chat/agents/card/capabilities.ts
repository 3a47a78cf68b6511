// The agent's capabilities and the tools in each capability, with the platform's names.
import { isUnderWay } from '../../../../shared/under-way.ts';
import type { AgentCapabilities, AgentChanges } from '../../../../../shared/records/agent.ts';
import { whileBusy } from '../../../../controls/busy-button.ts';
import { makeToggle } from '../../../../controls/fields.ts';
import { el } from '../../../../shared/element.ts';
import { inOwnersLanguage } from '../../../../words/in-owners-language.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { refusalOfChange, section } from './section.ts';

type Capability = NonNullable<AgentCapabilities['capabilities']>[number];

export function capabilitiesSection(agentId: string, answer: AgentCapabilities): HTMLElement | null {
  const ours = qv2OfOpenBusiness();
  const send = (changes: AgentChanges) => ours.updateAgent(agentId, changes);

  function capabilityRows(capability: Capability) {
    const { key, risk, tools, tool_labels } = capability;
    const about = inOwnersLanguage(capability, 'desc');
    const isOn = Boolean(answer.enabled?.[key]);
    const words = el('span', 'cap-label-wrap');
    words.append(el('bdi', 'cap-label', inOwnersLanguage(capability, 'label') || key));
    if (about) words.append(el('bdi', 'cap-desc', about));
    const own = switchRow('cap-row', [words, el('span', 'cap-risk', risk ?? '')], isOn, (on) =>
      send({ capabilities: { [key]: on } }),
    );
    if (!isOn || !tools || tools.length < 2) return [own.row];

    const box = el('div', 'tool-states');
    for (const tool of tools) {
      const label = el('bdi', '', tool_labels?.[tool] || tool);
      const { row } = switchRow('tool-state', [label], answer.tool_states?.[tool] !== false, async (on) => {
        await send({ capabilities: { [key]: true }, tool_overrides: { [tool]: on } });
        own.box.checked = true;
      });
      box.append(row);
    }
    return [own.row, box];
  }

  const rows = (answer.capabilities ?? []).flatMap(capabilityRows);
  return rows.length ? section('capabilities_label', ...rows) : null;
}

function switchRow(
  className: string,
  words: HTMLElement[],
  isOn: boolean,
  send: (on: boolean) => Promise<unknown>,
) {
  const { toggle, box } = makeToggle(isOn);
  box.onclick = (event) => {
    if (isUnderWay(box)) event.preventDefault();
  };
  box.onchange = () =>
    whileBusy(box, async () => {
      const wanted = box.checked;
      const tellRefusal = refusalOfChange();
      try {
        await send(wanted);
      } catch (failure) {
        box.checked = !wanted;
        await tellRefusal(failure);
      }
    });
  const row = el('label', className);
  row.append(...words, toggle);
  return { row, box };
}
