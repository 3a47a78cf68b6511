// The folders that agents work in, and the switch that limits agents to them.
import type { FolderAccess, WorkFolder } from '../../../../shared/records/permission.ts';
import { withUnseenSpelled } from '../../../../shared/unseen-marks.ts';
import { sayWhy } from '../../../controls/one-write.ts';
import { literal, panelRow, panelSection } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { localize } from '../../../words/bound-texts.ts';
import { joined } from '../../../words/figures.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { confineSwitch } from './confinement.ts';
import { changePolicy, removeButton, sectionFoot, whoMay, type PolicySection } from './policy-change.ts';

const ACCESSES = ['read', 'write'] as const;

const FOLDER_REFUSALS = new Map<string, WordKey>([
  ['not a folder', 'perm_not_a_folder'],
  ['this location is protected and cannot be a work folder', 'perm_folder_protected'],
]);

export function workFoldersSection(): PolicySection {
  const section = panelSection(
    () => t('perm_folders_title'),
    () => t('perm_folders_hint'),
  );
  const confine = confineSwitch();
  const list = el('ul', 'panel-rows work-folders');
  const none = el('p', 'panel-none', () => t('perm_folders_empty'));
  none.hidden = true;
  const adding = el('div', 'add-folder');
  const addButtons = ACCESSES.map(addButton);
  adding.append(...addButtons);
  section.append(confine.row, list, none, sectionFoot(adding));
  const rows = rowsById(list, folderRow, addButtons[0]);

  return {
    section,
    show(policy) {
      confine.show(policy);
      rows.show(policy.folders);
      none.hidden = policy.folders.length > 0;
    },
  };
}

function folderRow(folder: WorkFolder): LiveRow<WorkFolder> {
  const { id, path, agent_id } = folder;
  const { row, text, actions } = panelRow(iconEl('folder', 16));
  const title = el('p', 'panel-row-title');
  title.dataset.rowName = '';
  title.append(literal(withUnseenSpelled(path)));
  const line = el('p', 'panel-row-line');
  text.append(title, line);

  const choice = el('div', 'segmented');
  choice.role = 'group';
  choice.ariaLabel = path;
  const options = ACCESSES.map((access) => {
    const choose = () => changePolicy(option, () => qv2.permissionsFolderAccess(id, access));
    const option: HTMLElement = button('', () => t(`perm_access_${access}`), choose);
    return { access, option: choice.appendChild(option) };
  });
  actions.append(
    choice,
    removeButton(() => qv2.permissionsRemoveFolder(id)),
  );

  function update(now: WorkFolder) {
    localize(line, () => joined(whoMay(agent_id), now.granted && t('perm_folder_granted')));
    for (const { access, option } of options) option.ariaPressed = String(access === now.access);
  }
  update(folder);
  return { row, update };
}

function addButton(access: FolderAccess) {
  const control: HTMLElement = button(
    access === 'write' ? 'primary' : '',
    () => t(`perm_add_folder_${access}`),
    () => changePolicy(control, add),
  );

  async function add() {
    const { cancelled, error, ...policy } = await qv2.permissionsAddFolder({ access });
    const refusal = FOLDER_REFUSALS.get(error ?? '');
    if (refusal) sayWhy(control, () => t(refusal));
    else if (error) throw new Error(error);
    return policy;
  }
  return control;
}
