// The saved filters for the list of contracts, which a workspace's team shares: apply or delete them, or save the
// current filters under a name.
import { keepFields } from '../../../controls/kept-fields.ts';
import { button, fill, h, input, livePart, select } from '../../kits/making/index.ts';
import { muted } from '../parts.ts';
import type { LibraryItem } from '../records.ts';
import { copyInWorkspace } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

interface LibraryOptions {
  /** Returns the present filters and search of the list of contracts, to be saved. */
  current(): object;
  /** Applies saved filters. `payload` is a copy of them, which may be changed. */
  apply(payload: object): void;
}

/** Rejects if the saved filters can't be read. The section that contains this box then tells the owner. */
export async function libraryBox(shell: Shell, body: HTMLElement, { current, apply }: LibraryOptions) {
  const { api, state } = shell;
  const { wid } = state;
  let items = await api.library(wid, 'view');
  let chosen = '';

  const choice = livePart(
    'ns-row',
    () => [items, chosen],
    () => {
      const options = [
        { value: '', label: t('Choose from library') },
        ...items.map(({ id, name }) => ({ value: id, label: name })),
      ];
      const box = select(options, chosen, { ariaLabel: t('Choose from library'), class: 'ns-grow' });
      box.onchange = () => {
        chosen = box.value;
        choice.update();
      };
      const item = items.find(({ id }) => id === chosen);
      return [
        box,
        button(t('Apply'), () => item && apply(structuredClone(item.payload)), {
          kind: 'plain',
          disabled: !item,
        }),
        shell.canEdit() &&
          button('', () => item && remove(item), { icon: 'trash', title: t('Delete'), disabled: !item }),
      ];
    },
  );

  async function remove(item: LibraryItem) {
    if (!(await confirmDelete(shell))) return;
    await shell.attempt(async () => {
      await api.deleteFromLibrary(wid, 'view', item);
      chosen = '';
      items = await api.library(wid, 'view');
      choice.update();
    });
  }

  const name = input({
    maxLength: 120,
    placeholder: t('Name for reuse'),
    ariaLabel: t('Name for reuse'),
    class: 'ns-grow',
  });
  async function save() {
    const title = name.value.trim();
    if (!title) return name.focus();
    await kept.save(() =>
      shell.attempt(async () => {
        const added = await api.addToLibrary(wid, 'view', title, current());
        name.value = '';
        items = await api.library(wid, 'view');
        chosen = added.id;
        choice.update();
      }),
    );
  }

  const adding = h('.ns-row', name, button(t('Save to library'), save, { kind: 'plain' }));
  const kept = keepFields(adding, { ...copyInWorkspace(shell.ctx.host, wid, 'view'), fields: { name } });
  fill(
    body,
    muted(t('Shared with this workspace team. Applying an item creates an editable copy.')),
    choice.node,
    shell.canEdit() && adding,
  );
}

export const confirmDelete = ({ ctx }: Shell) =>
  ctx.confirmDo(t('Delete'), t('Delete from library? Existing documents stay unchanged.'), t('Delete'));
