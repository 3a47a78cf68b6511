import { shortened } from '../../../../shared/cut.ts';
import type { Skill, SkillList } from '../../../../shared/records/panel.ts';
import { grantEditor, shareButton, type GrantEditor } from '../../../controls/grant-editor.ts';
import { askingButton, panelCard } from '../../../controls/panel-card.ts';
import { focusFirstField } from '../../../controls/panel-form.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { state } from '../../ground/window-state.ts';
import { runSkillForm, skillForm } from './skill-forms.ts';
import { recipeOf } from './skill-rules.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { t } from './words.ts';

export function skillCard(
  skill: Skill,
  toolNames: () => SkillList,
  readAgain: () => Promise<void>,
): LiveRow<Skill> {
  const own = qv2OfOpenBusiness();
  const recipe = h('p.panel-row-line');
  const { row, actions, show } = panelCard(recipe);
  let running: ReturnType<typeof runSkillForm> | undefined;
  let sharing: GrantEditor | undefined;

  const run = button(
    '',
    () => t('run_skill'),
    () => {
      if (!running?.form.isConnected) running = runSkillForm(skill, run);
      focusFirstField(row.appendChild(running.form));
    },
  );
  const edit = button(
    '',
    () => t('edit'),
    () =>
      focusFirstField(
        row.querySelector('.skill-form') ?? row.appendChild(skillForm(edit, readAgain, () => skill)),
      ),
  );
  const share = shareButton(row, () => {
    sharing = grantEditor({
      agents: state.roster.agents.map(({ agent }) => agent),
      granted: skill.granted_agent_ids ?? [],
      now: async () => (await own.listSkills()).skills?.find(({ id }) => id === skill.id)?.granted_agent_ids,
      async save(agentIds) {
        await own.setSkillGrants(skill.id, agentIds);
        // reads the skills again, because a read that began before the save would bring back the old set of agents
        void readAgain();
      },
    });
    return sharing.node;
  });
  const remove = askingButton(
    'ghost',
    () => t('remove'),
    () => t('skill_remove_ask'),
    async () => {
      await own.deleteSkill(skill.id);
      endCopies(panelCopy('skills_title', 'skill', skill.id));
      await readAgain();
    },
  );
  actions.append(run, share, edit, remove);

  function update(latest: Skill) {
    skill = latest;
    const uses = Number(skill.usage_count);
    show({
      icon: 'sparkle',
      title: skill.title || skill.name || skill.id,
      standing: () => (uses ? `${uses} ${t(uses === 1 ? 'times_used_one' : 'times_used')}` : ''),
      about: shortened(skill.description, 200),
    });
    const { steps: n, names } = recipeOf(skill, toolNames());
    localize(recipe, () =>
      n ? joined(t(n === 1 ? 'steps_one' : 'steps_done', { n }), ...names.map(inOwnDirection)) : '',
    );
    running?.follow(skill);
    sharing?.show(skill.granted_agent_ids ?? []);
  }
  return { row, update };
}
