// Creates, renames, moves and deletes notebooks and folders. The platform decides whether deleted ones go to the bin;
// the dialogs here only tell the owner about it.
import { h } from '../../host/index.ts';
import type { MenuItem } from '../../../controls/floating-menu.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { copyText } from '../../../shared/copy-text.ts';
import type { Brain } from '../brain.ts';
import type { Folder, Notebook } from '../routes/index.ts';
import { t } from '../words.ts';
import { branches } from './folders.ts';

interface Named {
  id: string;
  name: string;
  /** Reads the current name, which a colleague may have changed. */
  latest(): Promise<string | undefined>;
}

export type Changes = ReturnType<typeof libraryChanges>;

export function libraryChanges(brain: Brain) {
  const { ctx, routes, library, attempt } = brain;

  /** `take` saves the name and returns whether that worked. An unchanged name isn't saved. */
  function askName(
    kind: 'notebook' | 'folder',
    title: string,
    take: (name: string) => Promise<boolean>,
    known?: Named,
  ) {
    const { id, name: value, latest } = known ?? { name: '' };
    const placeholder = t(`${kind}_name`);
    const at = id ? routes[`${kind}At`](id) : undefined;
    const keeps = id ? { ...ctx.copyOf(kind, `${id}/name`), at } : ctx.copyOf(`new ${kind}`);
    const send = async (line: string) => line.trim() === value || take(line.trim());
    return attempt(() => ctx.ask({ title, placeholder, value, required: true, keeps, latest, send }));
  }

  const change = (act: () => Promise<unknown>) =>
    attempt(async () => {
      await act();
      await library.reload();
    });

  const newNotebook = () =>
    askName('notebook', t('new_notebook'), (title) =>
      attempt(async () => {
        const isHere = brain.stillHere();
        const id = await routes.createNotebook(title, library.folder, library.held.notebooks);
        void library.reload();
        if (isHere()) brain.openNotebook({ id, title });
      }),
    );

  const newFolder = () =>
    askName('folder', t('new_folder'), (name) => change(() => routes.createFolder(name, library.folder)));

  function renameNotebook({ id, title: name }: Pick<Notebook, 'id' | 'title'>) {
    const latest = async () => (await routes.readNotebooks()).find((one) => one.id === id)?.title;
    const take = (title: string) =>
      change(async () => {
        await routes.renameNotebook(id, title);
        brain.notebookRenamed({ id, title });
      });
    return askName('notebook', t('rename'), take, { id, name, latest });
  }

  function renameFolder({ id, name }: Folder) {
    const latest = async () => (await routes.readFolders()).find((one) => one.id === id)?.name;
    const take = (wanted: string) => change(() => routes.renameFolder(id, wanted));
    return askName('folder', t('rename'), take, { id, name, latest });
  }

  const hasBin = () => library.held.bin.enabled;
  const deleteWord = () => t(hasBin() ? 'move_to_trash' : 'delete');

  async function deleteNotebook({ id, title }: Pick<Notebook, 'id' | 'title'>) {
    const question = t(hasBin() ? 'confirm_trash_notebook' : 'confirm_delete_notebook', {
      name: title || t('untitled'),
    });
    if (!(await ctx.confirm(question, { ok: deleteWord(), danger: true }))) return;
    await change(async () => {
      await routes.deleteNotebook(id);
      endCopies(ctx.copyOf('notebook', id));
      brain.notebookDeleted(id);
    });
  }

  async function deleteFolder({ id, name }: Folder) {
    const question = t(hasBin() ? 'confirm_trash_folder' : 'confirm_delete_folder', { name });
    if (await ctx.confirm(question, { ok: deleteWord(), danger: true }))
      await change(async () => {
        await routes.deleteFolder(id);
        endCopies(ctx.copyOf('folder', id));
      });
  }

  const moveNotebook = (id: string, folder: string) => change(() => routes.moveNotebook(id, folder));
  /** A folder dropped on itself stays where it is. */
  const moveFolder = (id: string, folder: string) =>
    id === folder ? Promise.resolve(false) : change(() => routes.moveFolder(id, folder));

  /** Asks for the folder to move something to. `left` is a folder being moved: it can't go into its own subfolders. */
  function chooseFolder(move: (folder: string) => unknown, left = '') {
    const choice = (name: string, id: string, level: number) =>
      h(
        'button.list-row',
        {
          type: 'button',
          style: { 'padding-inline-start': `${12 + 16 * level}px` },
          onclick() {
            dialog.close();
            void move(id);
          },
        },
        h('bdi', name),
      );
    const dialog = ctx.dialog({
      title: t('move_to_folder'),
      body: [
        choice(t('all_notebooks'), '', 0),
        branches(library.held.folders, left).map(({ folder, level }) =>
          choice(folder.name, folder.id, level),
        ),
      ],
    });
  }

  const chooseFolderFor = ({ id }: { id: string }) => chooseFolder((folder) => moveNotebook(id, folder));

  const notebookAddress = ({ id }: { id: string }) =>
    `${ctx.webBase}/brain/notebooks/${encodeURIComponent(id)}`;

  async function copyLink(text: string) {
    const isCopied = await copyText(text);
    ctx.toast(t(isCopied ? 'copied' : 'copy_failed'), isCopied ? 'ok' : 'error');
  }

  const notebookMenu = (notebook: Notebook): MenuItem[] => [
    { label: t('open'), run: () => brain.openNotebook(notebook) },
    { label: t('rename'), icon: 'edit', run: () => renameNotebook(notebook) },
    { label: t('move_to_folder'), icon: 'folder', run: () => chooseFolderFor(notebook) },
    { label: t('share_copy'), icon: 'link', run: () => copyLink(notebookAddress(notebook)) },
    'divider',
    { label: deleteWord(), icon: 'trash', danger: true, run: () => deleteNotebook(notebook) },
  ];

  const folderMenu = (folder: Folder, open: () => unknown): MenuItem[] => [
    { label: t('open'), run: open },
    { label: t('rename'), icon: 'edit', run: () => renameFolder(folder) },
    {
      label: t('move_to_folder'),
      icon: 'folder',
      run: () => chooseFolder((target) => moveFolder(folder.id, target), folder.id),
    },
    'divider',
    { label: deleteWord(), icon: 'trash', danger: true, run: () => deleteFolder(folder) },
  ];

  return {
    newNotebook,
    newFolder,
    renameNotebook,
    moveNotebook,
    moveFolder,
    chooseFolderFor,
    copyLink,
    notebookAddress,
    notebookMenu,
    folderMenu,
  };
}
