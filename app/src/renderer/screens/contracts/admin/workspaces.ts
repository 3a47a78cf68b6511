import { keepFields } from '../../../controls/kept-fields.ts';
import { button, field, h, livePart, select } from '../../kits/making/index.ts';
import { muted, textInput, type View } from '../parts.ts';
import type { Shell } from '../shell.ts';
import { roleLabel } from '../code-names.ts';
import { t } from '../words.ts';

export function workspacesView(shell: Shell): View {
  const { state, api } = shell;
  let chosen = '';
  const business = livePart(
    '',
    () => state.businesses,
    () =>
      select(
        state.businesses.map(({ id, name }) => ({ value: id, label: name || t('My business') })),
        chosen || state.businesses[0]?.id,
        { onchange: ({ target }: Event) => void (chosen = (target as HTMLSelectElement).value) },
      ),
  );
  const name = textInput('', () => {}, { maxLength: 120 });
  async function create() {
    const text = name.value.trim();
    if (!text) return name.focus();
    await kept.save(() =>
      shell.attempt(async () => {
        const { id } = await api.createWorkspace(chosen || (state.businesses[0]?.id ?? ''), text);
        state.workspaces = await api.workspaces();
        shell.chooseWorkspace(id);
      }),
    );
  }
  const list = livePart(
    '',
    () => [state.workspaces, state.wid],
    () =>
      state.workspaces.length > 0 &&
      h(
        'section.ns-card.ns-stack',
        h('h3', t('Workspaces')),
        state.workspaces.map(({ id, name: title, access_role }) => {
          const made = button(
            h('span.meta', h('span.name', { dir: 'auto' }, title), h('span.sub', roleLabel(access_role))),
            () => shell.chooseWorkspace(id),
          );
          made.classList.add('list-row');
          made.classList.toggle('active', id === state.wid);
          if (id === state.wid) made.ariaCurrent = 'true';
          return made;
        }),
      ),
  );
  const adding = h(
    '.ct-fields',
    field(t('Existing business'), business.node),
    field(t('Workspace name'), name),
  );
  const kept = keepFields(adding, { ...shell.ctx.host.copyOf('workspace'), fields: { name } });
  return {
    node: h(
      '.ns-stack',
      h(
        'section.ns-card.ns-stack',
        h('h3', t('A contract workspace for your business')),
        muted(
          t(
            'Each business has its own documents and access permissions. Invite team members after creating the workspace.',
          ),
        ),
        adding,
        h('div', button(t('Create workspace'), create, { kind: 'primary' })),
      ),
      list.node,
    ),
    update() {
      business.update();
      list.update();
    },
  };
}
