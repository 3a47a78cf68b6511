// The agent's name, role and persona.
import { route } from '../../../../../shared/platform-path.ts';
import {
  agentTextSnapshot,
  agentTextToSave,
  withAgentRoleText,
} from '../../../../../shared/agent-role-text.ts';
import type { BusinessCalls } from '../../../../../shared/channels.ts';
import type { AgentChanges } from '../../../../../shared/records/agent.ts';
import type { Agent } from '../../../../../shared/records/basics.ts';
import { labelled } from '../../../../controls/fields.ts';
import { keepFields, type Values } from '../../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../../controls/earlier-changes-note.ts';
import { oneWrite } from '../../../../controls/one-write.ts';
import { saveOver } from '../../../../controls/save-over.ts';
import { plainAgentName } from '../../../../shared/agent-name.ts';
import { button, el } from '../../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { t } from '../../../../words/lookup.ts';
import { panelCopy } from '../../../ground/panel-copy.ts';
import { state } from '../../../ground/window-state.ts';
import { loadSidebar } from '../roster.ts';
import { section } from './section.ts';

const savedShownMs = 1600;

/** The section with the agent's name, role and persona. `onSaved` is called after `agent` has been updated. */
export function profileSection(agent: Agent, onSaved: () => void): HTMLElement {
  const own = qv2OfOpenBusiness();
  const { name, role, persona } = fieldsOf(agent);

  const control = button(
    'primary wide',
    () => t('save'),
    () =>
      kept.save(async () => {
        let isSaved = false;
        await oneWrite(control, async () => (isSaved = await save()), { marks: false });
        return isSaved;
      }),
  );

  /** Sends only the changed fields, and asks before overwriting newer changes. False if the owner keeps editing. */
  async function save(): Promise<boolean> {
    let latest = agent;
    const saved = await saveOver<Values, unknown>(kept, {
      async read(): Promise<Values> {
        const answer = await own.agentGet(agent.id);
        latest = { ...agent, ...('agent' in answer ? answer.agent : answer) };
        return valuesOf(latest);
      },
      async write(value) {
        const before = valuesOf(latest);
        const snapshot = agentTextSnapshot(withAgentRoleText(latest));
        const now = { ...value, role: agentTextToSave(snapshot, 'role', String(value.role).trim()) } as Typed;
        const changes: AgentChanges = {};
        if (now.name.trim() !== before.name) changes.name = now.name.trim();
        if (value.role !== before.role) changes.role = now.role;
        if (now.persona !== before.persona) changes.persona = now.persona;
        Object.assign(agent, latest);
        if (Object.keys(changes).length) await saveProfile(own, agent, changes);
      },
      nameOf: (field) => t(LABELS[field as keyof Typed]),
    });
    if (!saved) return false;
    onSaved();
    localize(control, () => t('saved'));
    setTimeout(() => localize(control, () => t('save')), savedShownMs);
    return true;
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
    ...panelCopy('profile_section', 'agent', agent.id, route`/api/agents/${agent.id}`),
    fields: { name, role, persona },
  });
  const line = earlierChangesNote(kept, kept.fill);
  if (line) control.before(line);
  return form;
}

const LABELS = { name: 'agent_name_label', role: 'agent_role_label', persona: 'persona_label' } as const;
type Typed = Record<keyof typeof LABELS, string>;

const fieldsOf = (agent: Agent) => ({
  name: field(el('input'), 'name', agent.name),
  role: field(el('input'), 'role', withAgentRoleText(agent).role),
  persona: field(Object.assign(el('textarea'), { rows: 4 }), 'persona', agent.persona),
});

/** The agent's texts as the form fields return them: a text field removes or converts line breaks. */
function valuesOf(agent: Agent): Typed {
  const { name, role, persona } = fieldsOf(agent);
  return { name: name.value, role: role.value, persona: persona.value };
}

function field<Field extends HTMLInputElement | HTMLTextAreaElement>(made: Field, name: string, value = '') {
  return Object.assign(made, { name, value: value ?? '', dir: 'auto', autocomplete: 'off' });
}

async function saveProfile(own: BusinessCalls, agent: Agent, changes: AgentChanges) {
  const { manager } = state.roster;
  await own.updateAgent(agent.id, changes);
  Object.assign(agent, changes);
  // `loadSidebar` doesn't read a known manager again, so the manager's name is updated here
  if (manager?.agent_id === agent.id && changes.name !== undefined)
    manager.name = plainAgentName(changes.name);
  await loadSidebar({ quiet: true });
}
