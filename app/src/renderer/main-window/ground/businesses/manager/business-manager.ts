// The dialog that renames and adds businesses, and moves an agent of the open business to another.
import './business-manager.css';
import type { Business } from '../../../../../shared/records/basics.ts';
import { labelled } from '../../../../controls/fields.ts';
import { openDialog } from '../../../../controls/open-dialog.ts';
import { panelForm, sendAndClear } from '../../../../controls/panel-form.ts';
import type { CopyPlace } from '../../../../controls/working-copy.ts';
import { fill, h } from '../../../../shared/h.ts';
import { localize } from '../../../../shared/localized-nodes.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { rowsById } from '../../../../shared/rows-by-id.ts';
import { inOwnDirection } from '../../../../words/isolate.ts';
import { stillHere } from '../../place/index.ts';
import { state } from '../../window-state.ts';
import { takeBusiness } from '../business-list.ts';
import { businessDisplayName, businesses } from '../open-business.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export interface ManagerOptions {
  /** Called when the owner has moved an agent from the open business to another. */
  onMoved(agentId: string): unknown;
}

export function openBusinessManager({ onMoved }: ManagerOptions) {
  const list = h('ul');
  const renames: ReturnType<typeof renameForm>[] = [];
  const rows = rowsById(list, (business: Business) => {
    const rename = renameForm(business, save);
    renames.push(rename);
    return { row: h('li', rename.form) };
  });
  const move = moveForm(onMoved);

  function paint() {
    rows.show(businesses.items);
    move.paint();
  }
  async function save(name: string, id?: string) {
    const saved = await qv2.businessSave(name, id);
    takeBusiness({ id: id ?? saved.id, name: saved.name ?? name });
    paint();
  }

  const name = nameField(() => t('manage_new_name'));
  name.autofocus = true;
  const add = panelForm({
    className: 'business-add',
    fields: name,
    submit: () => t('add'),
    keeps: { ...copyAt('new'), fields: { name } },
    check: () => lacksName(name),
    send: () => sendAndClear([name], () => save(name.value.trim())),
  });
  paint();
  openDialog({
    title: () => t('manage_title'),
    class: 'business-manager',
    body: [list, add.form, move.node],
  });
}

/** Where the dialog's typed texts are stored. These texts belong to the account, whichever business is open. */
const copyAt = (id: string): CopyPlace => ({
  id: [state.user?.id, 'businesses', id].join('|'),
  ...{ isRecord: false, name: () => t('manage_title') },
});

const nameField = (label: () => string) => h('input', { dir: 'auto', ariaLabel: label, placeholder: label });

const lacksName = (field: HTMLInputElement): [HTMLInputElement, () => string] | false =>
  !field.value.trim() && [field, () => t('manage_needs_name')];

function renameForm(business: Business, save: (name: string, id: string) => Promise<void>) {
  const name = nameField(() => t('manage_name'));
  name.value = businessDisplayName(business);
  name.dataset.rowName = '';
  return panelForm({
    className: 'business-rename',
    fields: name,
    submit: () => t('rename'),
    marks: true,
    keeps: { ...copyAt(business.id), fields: { name } },
    check: () => lacksName(name),
    send: () => save(name.value.trim(), business.id),
  });
}

function moveForm(onMoved: ManagerOptions['onMoved']) {
  const [agent, target] = [h('select'), h('select')];
  const hint = h('p.panel-hint');
  const done = h('p.panel-hint', { role: 'status' });
  const { form, kept } = panelForm({
    className: 'business-move',
    fields: [labelled(() => t('agent'), agent), labelled(() => t('side_move_to'), target)],
    submit: () => t('manage_move'),
    keeps: { ...copyAt(`move from ${businesses.selected}`), fields: { agent, target } },
    check: () => !agent.value && [agent, () => t('manage_needs_agent')],
    async send() {
      const here = stillHere('business');
      const [name, business] = [agent, target].map((field) =>
        inOwnDirection(field.selectedOptions[0]?.text ?? ''),
      );
      const agentId = agent.value;
      fill(done);
      await qv2.businessMove(agentId, target.value);
      if (here()) onMoved(agentId);
      fill(done, () => t('manage_moved', { name, business }));
      paint();
    },
  });

  function paint() {
    const open = businesses.items.find(({ id }) => id === businesses.selected);
    const others = businesses.items.filter((one) => one !== open);
    const agents = state.roster.agents.map((row) => row.agent);
    // no agent is preselected, because a double click would then move the next agent too
    offer(agent, [{ id: '', name: '' }, ...agents]);
    localize(agent.options[0]!, () => t('manage_choose'));
    offer(
      target,
      others.map((one) => ({ id: one.id, name: businessDisplayName(one) })),
    );
    kept!.mergeRecord({ agent: '', target: others[0]?.id ?? '' });
    form.hidden = !agents.length || !others.length;
    const key = !others.length
      ? 'manage_needs_second'
      : agents.length
        ? 'manage_move_hint'
        : 'manage_no_agents';
    fill(hint, () => t(key, { business: inOwnDirection(businessDisplayName(open)) }));
  }
  const heading = h('h3', () => t('manage_move_title'));
  return { node: h('section', heading, hint, form, done), paint, kept };
}

/** Fills a list with choices. The current choice stays if it is still offered. */
function offer(select: HTMLSelectElement, choices: { id: string; name: string }[]) {
  const chosen = select.value;
  fill(
    select,
    choices.map(({ id, name }) => new Option(name, id, false, id === chosen)),
  );
}
