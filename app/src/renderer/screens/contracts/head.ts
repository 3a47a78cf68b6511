// The head of the screen: the choice of a workspace, the button for a new contract, the tabs and the tools.
import { append, button, h, livePart, select, tabs } from '../kits/making/index.ts';
import { openEditor } from './editor/opening.ts';
import type { View } from './parts.ts';
import type { Tab } from './shell-state.ts';
import type { Shell } from './shell.ts';
import { t } from './words.ts';

const TABS: [Tab, string][] = [
  ['contracts', 'Contracts'],
  ['templates', 'Templates'],
  ['lifecycle', 'Dates and obligations'],
];

const TOOLS: [Tab, string, forAdmins?: true][] = [
  ['work_queue', 'Work queue'],
  ['process_report', 'Processing times'],
  ['contacts', 'Contacts'],
  ['clauses', 'Clause library'],
  ['option_lists', 'Option lists'],
  ['team', 'Team access', true],
  ['integrations', 'Integrations and API', true],
  ['settings', 'Workspaces'],
];

export const tabName = (tab: Tab) => t([...TABS, ...TOOLS].find(([key]) => key === tab)![1]);

/** Names what the owner is looking at on this screen, for their agents. */
export function tabPlace({ state }: Shell): string {
  if (state.screen === 'detail' && state.detail) return state.detail.spec.title;
  return state.screen === 'editor' ? t('Prepare a document') : state.tab;
}

export function head(shell: Shell): Required<Pick<View, 'node' | 'update'>> {
  const { state } = shell;

  async function choose(box: HTMLSelectElement) {
    const wid = box.value;
    if (await shell.mayLeaveEditor()) {
      shell.endEditor();
      shell.chooseWorkspace(wid);
    } else box.value = state.wid;
  }
  const choices = livePart(
    'ct-head-acts',
    () => [state.enabled, state.wid, state.workspaces.map(({ id, name }) => [id, name]), shell.canEdit()],
    () => {
      if (!state.enabled) return null;
      const options = [
        { value: '', label: t('Choose workspace') },
        ...state.workspaces.map(({ id, name }) => ({ value: id, label: name })),
      ];
      const box = select(options, state.wid, { ariaLabel: t('Contract workspace'), 'data-passing': '' });
      box.onchange = () => void choose(box);
      return [
        box,
        state.wid &&
          shell.canEdit() &&
          button(t('New signing request'), () => openEditor(shell, { mode: 'new' }), {
            kind: 'primary',
            icon: 'plus',
          }),
      ];
    },
  );
  const node = h(
    'header.ct-head',
    h(
      'div',
      h('h2', t('Contracts')),
      h('p.muted', t('Upload a document or start from a reusable template.')),
    ),
  );
  append(node, choices.node);
  return { node, update: choices.update };
}

export function navigation(shell: Shell): Required<Pick<View, 'node' | 'update'>> {
  const { state } = shell;
  const part = livePart(
    'ct-nav',
    () => [state.enabled, state.wid, state.screen, state.tab, shell.canAdmin()],
    () => {
      if (!state.enabled || !state.wid || state.screen === 'editor') return null;
      const isList = state.screen === 'list';
      const bar = tabs(
        TABS.map(([key, label]) => ({ key, label: t(label) })),
        (key) => shell.goTab(key),
      );
      if (isList && TABS.some(([key]) => key === state.tab)) bar.select(state.tab, true);
      const tools = TOOLS.filter(([, , forAdmins]) => !forAdmins || shell.canAdmin());
      const isTool = isList && tools.some(([key]) => key === state.tab);
      const box = select(
        [
          { value: '', label: t('Tools and settings') },
          ...tools.map(([value, label]) => ({ value, label: t(label) })),
        ],
        isTool ? state.tab : '',
        { ariaLabel: t('Tools and settings'), dataset: { places: 'tools' } },
      );
      box.onchange = () => box.value && shell.goTab(box.value as Tab);
      return [bar.node, box];
    },
  );
  return part;
}
