// Content from elsewhere: files of the owner's Google Drive, and webhooks to which other systems send.
import { route } from '../../../../shared/platform-path.ts';
import { orFound } from '../../../shared/unanswered.ts';
import { asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import type { BrainCalls } from './calls.ts';

interface DriveStatus {
  isAvailable: boolean;
  connected: boolean;
  needs_reconnect: boolean;
  max_import_files: number;
}

export interface DriveItem {
  id: string;
  name: string;
  is_folder: boolean;
  can_import: boolean;
  size: number;
  modified: string;
}

export interface DrivePage {
  files: DriveItem[];
  /** The token of the next page; empty on the last page. */
  next: string;
}

export interface DriveListing {
  folder: string;
  search?: string;
  page?: string;
  size: number;
}

export interface DriveImport {
  status: string;
  completed_count: number;
  total_count: number;
  failed_count: number;
  items: { id: string; name: string; status: string }[];
}

export interface InboundWebhook {
  id: string;
  name: string;
  /** Secret, because anybody who knows the token can send content. */
  token: string;
  enabled: boolean;
  createsNotebook: boolean;
  /** The title of the target notebook, which may not exist yet. */
  notebook: string;
  call_count: number;
}

export interface NewWebhook {
  name: string;
  target_mode: 'notebook' | 'create';
  notebook_id: string | null;
  new_notebook_title: string | null;
}

export function outsideRoutes({ api, get }: BrainCalls) {
  return {
    async readDriveStatus(): Promise<DriveStatus> {
      const answer = asRecord(await get('/api/connections/google-drive/status'));
      return {
        isAvailable: !!answer.enabled && !!answer.configured,
        connected: !!answer.connected,
        needs_reconnect: !!answer.needs_reconnect,
        max_import_files: asNumber(answer.max_import_files) || 100,
      };
    },
    async listDrive({ folder, search = '', page = '', size }: DriveListing): Promise<DrivePage> {
      const answer = await get(
        route`/api/connections/google-drive/files?q=${search}&folder_id=${folder}&page_token=${page}&page_size=${size}`,
      );
      const files = listIn(answer, 'files')
        .map(asRecord)
        .map((one) => ({
          ...texts(one, 'id', 'name', 'modified'),
          is_folder: !!one.is_folder,
          can_import: one.can_import !== false,
          size: asNumber(one.size),
        }));
      return { files, next: asText(asRecord(answer).nextPageToken) };
    },
    /**
     * Returns the import's id; empty if the platform's answer has none. If the answer is lost, `arrived` looks for new
     * sources. If there are any, the import has begun, but its id is unknown, and so empty, too.
     */
    importFiles(notebook_id: string, file_ids: string[], arrived: () => Promise<unknown>): Promise<string> {
      const path = '/api/connections/google-drive/import';
      return orFound(
        path,
        async () => {
          const answer = await api('POST', path, { notebook_id, file_ids });
          return asText(asRecord(asRecord(answer).batch).id);
        },
        async () => ((await arrived()) ? '' : undefined),
      );
    },
    async readImport(batch: string): Promise<DriveImport> {
      const answer = asRecord(await get(route`/api/connections/google-drive/imports/${batch}`));
      return {
        status: asText(answer.status),
        completed_count: asNumber(answer.completed_count),
        total_count: asNumber(answer.total_count),
        failed_count: asNumber(answer.failed_count),
        items: listIn(answer, 'items')
          .map(asRecord)
          .map((one, at) => ({
            id: asText(one.source_id) || String(at),
            name: asText(one.source_name) || asText(one.source_id),
            status: asText(one.status),
          })),
      };
    },

    listWebhooks: async (): Promise<InboundWebhook[]> =>
      listIn(await get('/api/kb/webhooks'), 'webhooks')
        .map(asRecord)
        .map((one) => {
          const createsNotebook = one.target_mode === 'create';
          return {
            ...texts(one, 'id', 'name', 'token'),
            enabled: !!one.enabled,
            createsNotebook,
            notebook: asText(createsNotebook ? one.new_notebook_title : one.notebook_title),
            call_count: asNumber(one.call_count),
          };
        }),
    createWebhook: (webhook: NewWebhook) => api('POST', '/api/kb/webhooks', webhook),
    switchWebhook: (id: string, enabled: boolean) => api('PATCH', route`/api/kb/webhooks/${id}`, { enabled }),
    deleteWebhook: (id: string) => api('DELETE', route`/api/kb/webhooks/${id}`),
  };
}
