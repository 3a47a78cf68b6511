import './skills.css';
import type { Skill, SkillList } from '../../../../shared/records/panel.ts';
import { focusFirstField } from '../../../controls/panel-form.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { openWithRoster } from '../wait-for-roster/index.ts';
import { skillCard } from './skill-card.ts';
import { skillForm } from './skill-forms.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export const openSkills = () => openWithRoster('skills_title', showSkills);

function showSkills() {
  const own = qv2OfOpenBusiness();
  const body = openPanel('skills_title');
  const readAgain = (): Promise<void> => reading.read();
  let skillToolNames: SkillList = {};
  const add = button(
    '',
    () => t('new_skill'),
    () => {
      // there is never more than one form for a new skill
      focusFirstField(
        body.querySelector(':scope > .skill-form') ?? body.appendChild(skillForm(add, readAgain)),
      );
    },
  );
  const list = panelList<Skill>(
    (skill) => skillCard(skill, () => skillToolNames, readAgain),
    () => t('no_skills'),
  );
  const reading = panelRead({
    name: 'skills_title',
    content: [
      h(
        '.panel-lead',
        h('p', () => t('skills_hint')),
        add,
      ),
      list.node,
    ],
    load: () => own.listSkills(),
    paint(answer) {
      skillToolNames = answer;
      list.show(answer.skills ?? []);
    },
  });
  body.append(reading.node);
  refreshWith(readAgain);
  return reading.read();
}
