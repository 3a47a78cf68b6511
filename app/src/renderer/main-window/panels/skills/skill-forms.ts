// The forms for writing and running a skill.
import { route } from '../../../../shared/platform-path.ts';
import type { Skill } from '../../../../shared/records/panel.ts';
import { labelled } from '../../../controls/fields.ts';
import type { Values } from '../../../controls/kept-fields.ts';
import { panelForm } from '../../../controls/panel-form.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { panelCopy, panelPartCopy } from '../../ground/panel-copy.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { inputsOf } from './skill-rules.ts';
import { t } from './words.ts';

/** The form for writing a skill. Without `edited` the form creates a new skill. */
export function skillForm(opener: HTMLElement, readAgain: () => Promise<void>, edited?: () => Skill) {
  const own = qv2OfOpenBusiness();
  const skill = edited?.();
  const before = fieldsOf(skill);
  const title = h('input', { dir: 'auto', value: before.title });
  const description = h('input', { dir: 'auto', value: before.description });
  const instruction = h('textarea', { dir: 'auto', rows: 3, value: before.instruction });
  const inputs = h('input', { dir: 'ltr', value: before.inputs });
  const { form, close, kept } = panelForm({
    className: 'skill-form',
    heading: () => t(edited ? 'edit_skill' : 'new_skill'),
    fields: [
      labelled(() => t('skill_title'), title),
      labelled(() => t('skill_description'), description),
      labelled(() => t('skill_instruction'), instruction),
      labelled(() => t('skill_inputs'), inputs),
      h('p.panel-hint', () => t('skill_placeholder_hint')),
    ],
    submit: () => t('save'),
    opener,
    keeps: {
      ...panelCopy('skills_title', 'skill', skill?.id, route`/api/agents/skills#${skill?.id}`),
      fields: { title, description, instruction, inputs },
    },
    check: () => !title.value.trim() && [title, () => t('skill_needs_title')],
    async send() {
      if (!skill) await own.createSkill(written(kept!.value()));
      else if (!(await saveChanges(skill.id))) return false;
      await readAgain();
      close();
      return true;
    },
  });
  /** Saves the whole skill, but keeps what an agent has changed since the owner began to edit it. */
  async function saveChanges(id: string) {
    let latest: Skill | undefined;
    return saveOver<Values, unknown>(kept!, {
      async read(): Promise<Values> {
        latest = (await own.listSkills()).skills?.find((one) => one.id === id) ?? edited?.();
        return fieldsOf(latest);
      },
      write: (value) => own.updateSkill(id, written(value, latest)),
      nameOf: (field) => t(`skill_${field as keyof typeof before}`),
    });
  }
  return form;
}

const fieldsOf = (skill?: Skill) => ({
  title: skill?.title || skill?.name || '',
  description: skill?.description ?? '',
  instruction: skill?.instruction ?? '',
  inputs: skill?.inputs?.map(({ name }) => name).join(', ') ?? '',
});

const written = (typed: Values, skill?: Skill) => ({
  title: String(typed.title).trim(),
  description: String(typed.description).trim(),
  instruction: String(typed.instruction),
  inputs: inputsOf(String(typed.inputs), skill?.inputs),
  visibility: skill?.visibility || 'private',
});

/** A form that starts one run. `follow` updates its inputs if the skill was edited meanwhile. */
export function runSkillForm(skill: Skill, opener: HTMLElement) {
  const own = qv2OfOpenBusiness();
  const picker = agentPicker();
  const inputs = h('div');
  const fields = rowsById<{ id: string; description?: string }>(inputs, ({ id, description }) => ({
    row: labelled(id, h('input', { dir: 'auto', placeholder: description || id, dataset: { input: id } })),
  }));
  const status = h('p.skill-started', { role: 'status' });
  const follow = (latest: Skill) =>
    fields.show((latest.inputs ?? []).map(({ name, description }) => ({ id: name, description })));
  follow(skill);
  const entries = () => [...inputs.querySelectorAll('input')];
  const typed = {
    get: () => Object.fromEntries(entries().map(({ dataset, value }) => [dataset.input, value])),
    set(values: Record<string, string>) {
      for (const field of entries()) field.value = values[field.dataset.input ?? ''] ?? '';
    },
  };
  let hasStarted = false;
  const { form, go, actions } = panelForm({
    className: 'skill-run',
    heading: () => t('run_skill_title'),
    fields: [labelled(() => t('agent'), picker), inputs],
    submit: () => t('run_skill'),
    opener,
    keeps: {
      ...panelPartCopy('skills_title', 'skill', skill.id, 'run', route`/api/agents/skills#${skill.id}`),
      fields: { picker, typed },
    },
    async send() {
      await own.runSkill(skill.id, picker.value, typed.get());
      hasStarted = true;
      localize(status, () => t('skill_started'));
      // the run has started and can't be cancelled here
      localize(actions.querySelector('button')!, () => t('close'));
      showReadiness();
    },
  });
  const showReadiness = () => (go.ariaDisabled = hasStarted || !picker.value ? 'true' : null);

  picker.onchange = showReadiness;
  actions.prepend(status);
  showReadiness();
  return { form, follow };
}

/**
 * The choice of an agent. At first, the agent that is open in the chat is chosen, or the first agent if none is open.
 * If the manager is open, nobody is chosen, because the manager can't run skills.
 */
function agentPicker() {
  const agents = state.roster.agents.map(({ agent }) => agent);
  const chosen = place.agentId ? agents.find(({ id }) => id === place.agentId) : agents[0];
  const nobody = localize(h('option', { value: '', disabled: true }), () => t('skill_choose_agent'));
  const choices = agents.map(({ id, name }) => new Option(name || id, id));
  return h('select', { value: chosen?.id ?? '' }, !chosen && nobody, choices);
}
