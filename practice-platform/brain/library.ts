// Notebooks and folders: creating, renaming, moving, deleting them into the bin, and restoring them.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { madeNotebook, type Brain } from './records.ts';
import type { BrainLookup } from './brain-lookup.ts';

export function libraryRoutes({ brainOf, notebookOf, noteAccess }: BrainLookup) {
  const bin = { isOn: true };

  function folderOf(call: Call, wanted: unknown = call.ids.folder) {
    const folder = brainOf(call).folders.find(({ id }) => id === wanted);
    if (!folder) throw new Refusal(404, 'Folder not found');
    return folder;
  }

  /** The id of the folder that a field of the call names; null for the top level. */
  const sentFolder = (call: Call, field: string) =>
    call.body[field] ? folderOf(call, call.body[field]).id : null;

  function withAllBelow({ folders }: Brain, id: string) {
    const found = folders.filter((one) => one.id === id);
    // `found` grows during the loop, so this reaches all levels
    for (const { id } of found) found.push(...folders.filter(({ parent_id }) => parent_id === id));
    return found;
  }

  function putInBin(brain: Brain, entry: Brain['bin'][number]) {
    brain.notebooks = brain.notebooks.filter((one) => !entry.notebooks.includes(one));
    brain.folders = brain.folders.filter((one) => !entry.folders.includes(one));
    if (bin.isOn) brain.bin.unshift(entry);
  }

  function takeFromBin(call: Call) {
    const { bin } = brainOf(call);
    const at = bin.findIndex(({ batch_id }) => batch_id === call.ids.batch);
    const [entry] = at < 0 ? [] : bin.splice(at, 1);
    if (!entry) throw new Refusal(404, 'It is no longer in the bin');
    return entry;
  }

  const routes: Routes = {
    'GET /api/kb/notebooks': (call) => ({
      body: {
        notebooks: brainOf(call).notebooks.map(({ id, title, description, folder_id, created_at }) => ({
          id,
          title,
          description,
          folder_id,
          created_at,
        })),
      },
    }),
    'GET /api/kb/notebook-folders': (call) => ({ body: { folders: brainOf(call).folders } }),
    'POST /api/kb/notebooks': (call) => {
      const notebook = madeNotebook(asText(call.body.title), sentFolder(call, 'folder_id'));
      brainOf(call).notebooks.push(notebook);
      return { body: { id: notebook.id, title: notebook.title } };
    },
    'PUT /api/kb/notebooks/{notebook}': (call) => {
      const title = asText(call.body.title).trim();
      if (!title) throw new Refusal(422, 'A notebook needs a name');
      notebookOf(call).title = title;
      return {};
    },
    'PUT /api/kb/notebooks/{notebook}/folder': (call) => {
      notebookOf(call).folder_id = sentFolder(call, 'folder_id');
      return {};
    },
    'DELETE /api/kb/notebooks/{notebook}': (call) => {
      const notebook = notebookOf(call);
      putInBin(brainOf(call), {
        batch_id: randomUUID(),
        kind: 'notebook',
        name: notebook.title,
        notebooks: [notebook],
        folders: [],
      });
      return {};
    },
    'POST /api/kb/notebooks/{notebook}/access-ping': (call) => {
      noteAccess(call, notebookOf(call), 'open');
      return {};
    },
    'POST /api/kb/notebook-folders': (call) => {
      const folder = {
        id: `folder-${randomUUID()}`,
        name: asText(call.body.name),
        parent_id: sentFolder(call, 'parent_id'),
      };
      brainOf(call).folders.push(folder);
      return { body: folder };
    },
    'PUT /api/kb/notebook-folders/{folder}': (call) => {
      const folder = folderOf(call);
      if (call.body.name !== undefined) folder.name = asText(call.body.name);
      if (call.body.parent_id === undefined) return {};
      const parent_id = sentFolder(call, 'parent_id');
      if (withAllBelow(brainOf(call), folder.id).some(({ id }) => id === parent_id))
        throw new Refusal(409, 'A folder can’t be moved into itself.');
      folder.parent_id = parent_id;
      return {};
    },
    'DELETE /api/kb/notebook-folders/{folder}': (call) => {
      const brain = brainOf(call);
      const { id, name } = folderOf(call);
      const folders = withAllBelow(brain, id);
      const notebooks = brain.notebooks.filter(({ folder_id }) => folders.some(({ id }) => id === folder_id));
      putInBin(brain, { batch_id: randomUUID(), kind: 'folder', name, notebooks, folders });
      return {};
    },
    'GET /api/kb/trash': (call) => ({
      body: {
        enabled: bin.isOn,
        items: brainOf(call).bin.map(({ batch_id, kind, name, notebooks, folders }) => ({
          batch_id,
          kind,
          name,
          notebook_count: notebooks.length,
          folder_count: folders.length,
        })),
      },
    }),
    'POST /api/kb/trash/{batch}/restore': (call) => {
      const brain = brainOf(call);
      const { notebooks, folders } = takeFromBin(call);
      const isThere = (id: string | null) => [...brain.folders, ...folders].some((one) => one.id === id);
      for (const folder of folders) if (!isThere(folder.parent_id)) folder.parent_id = null;
      for (const notebook of notebooks) if (!isThere(notebook.folder_id)) notebook.folder_id = null;
      brain.folders.push(...folders);
      brain.notebooks.push(...notebooks);
      return {};
    },
    'DELETE /api/kb/trash/{batch}': (call) => {
      takeFromBin(call);
      return {};
    },
  };
  return { routes, bin };
}
