// Notebooks, the folders they are in, and the bin.
import { route } from '../../../../shared/platform-path.ts';
import { newIn, orFound } from '../../../shared/unanswered.ts';
import { asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import type { BrainCalls } from './calls.ts';

export interface Notebook {
  id: string;
  title: string;
  description: string;
  /** The folder that contains the notebook; empty at the top level. */
  folder_id: string;
  created_at: string;
}

export interface Folder {
  id: string;
  name: string;
  /** The folder that contains this folder; empty at the top level. */
  parent_id: string;
}

export interface BinEntry {
  batch_id: string;
  isFolder: boolean;
  name: string;
  notebook_count: number;
  folder_count: number;
}

interface Bin {
  enabled: boolean;
  items: BinEntry[];
}

export interface LibraryAnswer {
  notebooks: Notebook[];
  folders: Folder[];
  bin: Bin;
}

const noBin: Bin = { enabled: false, items: [] };

export function libraryRoutes({ api, get, recordAt }: BrainCalls) {
  const readBin = async () => readBinAnswer(await get('/api/kb/trash'));

  async function readNotebooks(): Promise<Notebook[]> {
    return listIn(await get('/api/kb/notebooks'), 'notebooks').map((one) =>
      texts(one, 'id', 'title', 'description', 'folder_id', 'created_at'),
    );
  }

  async function readFolders(): Promise<Folder[]> {
    return listIn(await get('/api/kb/notebook-folders'), 'folders')
      .map(asRecord)
      .map((one) => ({ id: asText(one.id), name: asText(one.name), parent_id: asText(one.parent_id) }));
  }

  return {
    /** Where a record can be read, so that the app can find out whether one with unsaved changes still exists. */
    notebookAt: (id: string) => recordAt(route`/api/kb/notebooks/${id}/documents`),
    sourceAt: (notebook: string, id: string) =>
      recordAt(route`/api/kb/notebooks/${notebook}/documents#${id}`),
    folderAt: (id: string) => recordAt(route`/api/kb/notebook-folders#${id}`),
    readBin,
    readNotebooks,
    readFolders,
    /** If only the bin can't be read, the library is still shown. */
    async readLibrary(): Promise<LibraryAnswer> {
      const [notebooks, folders, bin] = await Promise.all([
        readNotebooks(),
        readFolders(),
        readBin().catch(() => noBin),
      ]);
      return { notebooks, folders, bin };
    },
    /**
     * Returns the new notebook's id. An empty `folder` is the top level. `held` are the notebooks before the call, to
     * find the new one if the answer is lost.
     */
    async createNotebook(title: string, folder = '', held?: Notebook[]): Promise<string> {
      const path = '/api/kb/notebooks';
      const made = await orFound(
        path,
        async () => ({
          id: asText(asRecord(await api('POST', path, { title, folder_id: folder || null })).id),
        }),
        newIn(held, readNotebooks, (one) => one.title === title),
      );
      return made.id;
    },
    renameNotebook: (id: string, title: string) => api('PUT', route`/api/kb/notebooks/${id}`, { title }),
    moveNotebook: (id: string, folder: string) =>
      api('PUT', route`/api/kb/notebooks/${id}/folder`, { folder_id: folder || null }),
    deleteNotebook: (id: string) => api('DELETE', route`/api/kb/notebooks/${id}`),
    createFolder: (name: string, parent: string) =>
      api('POST', '/api/kb/notebook-folders', { name, parent_id: parent || null }),
    renameFolder: (id: string, name: string) => api('PUT', route`/api/kb/notebook-folders/${id}`, { name }),
    moveFolder: (id: string, parent: string) =>
      api('PUT', route`/api/kb/notebook-folders/${id}`, { parent_id: parent || null }),
    deleteFolder: (id: string) => api('DELETE', route`/api/kb/notebook-folders/${id}`),
    restore: (batch: string) => api('POST', route`/api/kb/trash/${batch}/restore`),
    purge: (batch: string) => api('DELETE', route`/api/kb/trash/${batch}`),
  };
}

function readBinAnswer(answer: unknown): Bin {
  return {
    enabled: !!asRecord(answer).enabled,
    items: listIn(answer, 'items')
      .map(asRecord)
      .map((one) => ({
        batch_id: asText(one.batch_id),
        isFolder: one.kind === 'folder',
        name: asText(one.name),
        notebook_count: asNumber(one.notebook_count),
        folder_count: asNumber(one.folder_count),
      })),
  };
}
