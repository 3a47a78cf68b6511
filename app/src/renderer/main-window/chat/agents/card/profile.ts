// The agent's name, role and persona.
import {
  agentTextSnapshot,
  agentTextToSave,
  withAgentRoleText,
} from '../../../../../shared/agent-role-text.ts';
import type { BusinessCalls } from '../../../../../shared/channels.ts';
import type { AgentChanges } from '../../../../../shared/records/agent.ts';
import type { Agent } from '../../../../../shared/records/basics.ts';
import { labelled } from '../../../../controls/fields.ts';
import { keepFields } from '../../../../controls/kept-fields.ts';
import { keptLine } from '../../../../controls/kept-line.ts';
import { oneWrite } from '../../../../controls/one-write.ts';
import { plainAgentName } from '../../../../shared/agent-name.ts';
import { button, el } from '../../../../shared/element.ts';
import { qv2Here } from '../../../ground/businesses/index.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { t } from '../../../../words/lookup.ts';
import { panelCopy } from '../../../ground/panel-copy.ts';
import { state } from '../../../ground/window-state.ts';
import { loadSidebar } from '../roster.ts';
import { section } from './section.ts';

const savedShownMs = 1600;

/** What was saved is written into `agent` before `onSaved` is called. */
export function profileSection(agent: Agent, onSaved: () => void): HTMLElement {
  const own = qv2Here();
  const name = field(el('input'), 'name', agent.name);
  const shown = withAgentRoleText(agent);
  const snapshot = agentTextSnapshot(shown);
  const role = field(el('input'), 'role', shown.role);
  const persona = field(Object.assign(el('textarea'), { rows: 4 }), 'persona', agent.persona);
  const typed = () => ({
    name: name.value.trim(),
    role: agentTextToSave(snapshot, 'role', role.value.trim()),
    persona: persona.value,
  });
  // as the fields give it back, which is not always as it came: they drop and change line breaks
  let stored = typed();

  const control = button(
    'primary wide',
    () => t('save'),
    () => kept.save(() => oneWrite(control, save, { marks: false })),
  );

  async function save() {
    const now = typed();
    const keys = (['name', 'role', 'persona'] as const).filter((key) => now[key] !== stored[key]);
    if (keys.length) await saveProfile(own, agent, Object.fromEntries(keys.map((key) => [key, now[key]])));
    stored = now;
    onSaved();
    localize(control, () => t('saved'));
    setTimeout(() => localize(control, () => t('save')), savedShownMs);
  }

  const form = section(
    'profile_section',
    labelled(() => t('agent_name_label'), name),
    labelled(() => t('agent_role_label'), role),
    labelled(() => t('persona_label'), persona),
    control,
  );
  form.dataset.writeRow = '';
  const kept = keepFields(form, {
    ...panelCopy('profile_section', 'agent', agent.id),
    fields: { name, role, persona },
  });
  const line = keptLine(kept, kept.fill);
  if (line) control.before(line);
  return form;
}

function field<Field extends HTMLInputElement | HTMLTextAreaElement>(made: Field, name: string, value = '') {
  return Object.assign(made, { name, value: value ?? '', dir: 'auto', autocomplete: 'off' });
}

async function saveProfile(own: BusinessCalls, agent: Agent, changes: AgentChanges) {
  const { manager } = state.roster;
  await own.updateAgent(agent.id, changes);
  Object.assign(agent, changes);
  // the manager is read only once for each business
  if (manager?.agent_id === agent.id && changes.name !== undefined)
    manager.name = plainAgentName(changes.name);
  await loadSidebar({ quiet: true });
}
