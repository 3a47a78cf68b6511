// Draws the conversation list in its sections. Unchanged rows keep their elements, and the focus follows a moved row.
import type { ConversationGroup } from '../../../../shared/records/agent.ts';
import { takeDrops } from '../../../controls/dragging.ts';
import { menuButton, offerMenu, type MenuItem } from '../../../controls/floating-menu.ts';
import { askName } from '../../../controls/name-field.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { noteFocus, replaceRows } from '../../../shared/replace-rows.ts';
import { t } from '../../../words/lookup.ts';
import { addGroup, deleteGroup, MAX_GROUPS, renameGroup, sidebarGroups } from './conversation-groups.ts';
import { moveConversationTo } from './conversation-list.ts';
import { conversationItem, DRAG_TYPE, type RowActions } from './conversation-row.ts';
import type { ConversationSection, SectionKey } from './conversation-sections.ts';

export function drawSections(list: HTMLElement, sections: ConversationSection[], actions: RowActions) {
  const restoreFocus = noteFocus(list, '.conv-item, .conv-group-more', 'conversationId');
  const drawn = [...list.querySelectorAll<HTMLElement>('.conv-section')];
  const boxes = sections.map((section) => {
    const box = drawn.find(({ dataset }) => dataset.section === section.key) ?? sectionBox(section.key);
    const rows = section.items.map((conv) => conversationItem(conv, actions));
    box.classList.toggle('empty-group', !rows.length);
    replaceRows(box, section.bare ? rows : [sectionHeading(section), ...rows], 'conversationId');
    return box;
  });
  replaceRows(list, [...boxes, newGroupButton()], 'section');
  restoreFocus();
}

function sectionBox(key: SectionKey) {
  const box = el('div', 'conv-section');
  box.dataset.section = key;
  takeDrops(box, DRAG_TYPE, (id) => moveConversationTo(id, key));
  return box;
}

function sectionHeading({ key, group }: ConversationSection) {
  const heading = el('div', group ? 'conv-group owner-group' : 'conv-group');
  const label = group?.name ?? t(key === 'pinned' ? 'nav_pinned' : 'conversations');
  const name = heading.appendChild(ownDirection('conv-group-name', label));
  if (group) {
    const menu = () => groupMenu(group, name);
    heading.append(menuButton('conv-more conv-group-more', menu));
    offerMenu(heading, menu);
  }
  return heading;
}

function groupMenu({ id, name }: ConversationGroup, label: HTMLElement): MenuItem[] {
  return [
    { label: t('grp_rename'), run: () => askGroupName(label, name, (next) => renameGroup(id, next)) },
    { label: t('grp_delete'), danger: true, run: () => deleteGroup(id) },
  ];
}

function newGroupButton() {
  const label = el('span', '', t('grp_new'));
  const control = button('ghost conv-new-group', undefined, () => askGroupName(label, '', addGroup));
  control.dataset.section = 'new';
  control.disabled = sidebarGroups().length >= MAX_GROUPS;
  control.append(iconEl('plus', 13), label);
  return control;
}

async function askGroupName(label: HTMLElement, value: string, save: (name: string) => Promise<void>) {
  const name = await askName(label, { value, prompt: t('grp_name_prompt'), maxLength: 60 });
  if (name && name !== value) await save(name);
}
