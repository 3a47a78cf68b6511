// The rules that the owner has made by answering requests. This list can only remove rules.
import type { Decision, PolicyRule } from '../../../../shared/records/permission.ts';
import { withUnseenSpelled } from '../../../../shared/unseen-marks.ts';
import { ruledPhrase } from '../../../approval-card/index.ts';
import { literal, panelRow, panelSection } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { isWordKey, t } from '../../../words/lookup.ts';
import { removeButton, sectionFoot, whoMay, type PolicySection } from './policy-change.ts';

const EFFECT_ICON: Record<Decision, string> = { allow: 'check', ask: 'message', deny: 'close' };

export function rulesSection(): PolicySection {
  const section = panelSection(() => t('perm_rules_title'));
  section.tabIndex = -1;
  const list = el('ul', 'panel-rows rules');
  const none = el('p', 'panel-none', () => t('perm_rules_empty'));
  none.hidden = true;
  section.append(
    list,
    none,
    sectionFoot(),
    el('p', 'panel-hint protected-hint', () => t('perm_protected_hint')),
  );
  const rows = rowsById(list, ruleRow, section);

  return {
    section,
    show({ rules }) {
      rows.show(rules);
      none.hidden = rules.length > 0;
    },
  };
}

function ruleRow({ id, effect, kind, pattern, cwd, agent_id }: PolicyRule): LiveRow<PolicyRule> {
  // the file with the rules may have been edited by hand, and contain an unknown effect
  const { row, text, actions } = panelRow(iconEl(EFFECT_ICON[effect] ?? 'warning', 16));
  const ruled = ruledPhrase(kind, pattern);
  const effectKey = `perm_rule_${effect}`;
  row.dataset.effect = effect;
  const title = el('p', 'panel-row-title');
  title.dataset.rowName = '';
  title.append(
    el('span', 'rule-effect', () => (isWordKey(effectKey) ? t(effectKey) : effect)),
    ' ',
    el('span', '', () => (kind === '*' ? t('perm_rule_anything') : ruled.words())),
  );
  for (const code of [ruled.code, cwd]) if (code) title.append(' · ', literal(withUnseenSpelled(code)));
  text.append(
    title,
    el('p', 'panel-row-line', () => whoMay(agent_id)),
  );
  actions.append(removeButton(() => qv2.permissionsRemoveRule(id)));
  return { row };
}
