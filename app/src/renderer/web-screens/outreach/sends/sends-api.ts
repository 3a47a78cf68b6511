// Calls to the platform for campaigns, drafts and planned sends.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord } from '../../../screens/host/index.ts';
import { orFound, orIsSo, PAUSE_LIMIT_MS } from '../../../shared/unanswered.ts';
import type { TableSort } from '../../kit/index.ts';
import type { Requester } from '../requests.ts';
import { readCampaign, readDetails, readDraft, readExperiment, readFolder } from './campaign-records.ts';

export type LibraryKind = 'campaigns' | 'drafts';

export interface LibraryQuery {
  kind: LibraryKind;
  folder: string;
  search: string;
  status: string;
  sort: TableSort;
  page: number;
}

export interface ScheduledQuery {
  withPast: boolean;
  sort: TableSort;
  search: string;
  /** One channel, or empty for all channels. */
  channel: string;
}

export const PAGE = 50;

export function sendsApi(request: Requester) {
  const statusOf = async (id: string) =>
    readDetails(await request(route`/api/audience/campaigns/${id}`)).campaign.status;
  return {
    folders: async () =>
      asList(asRecord(await request(route`/api/audience/campaign-folders`)).folders).map(readFolder),
    addFolder: (name: string) =>
      request(route`/api/audience/campaign-folders`, { method: 'POST', body: { name } }),
    renameFolder: (id: string, name: string) =>
      request(route`/api/audience/campaign-folders/${id}`, { method: 'PATCH', body: { name } }),
    removeFolder: (id: string) => request(route`/api/audience/campaign-folders/${id}`, { method: 'DELETE' }),

    async library({ kind, folder, search, status, sort: { key, direction }, page }: LibraryQuery) {
      const { items, count } = asRecord(
        await request(
          route`/api/audience/campaign-library?kind=${kind}&folder=${folder}&search=${search}&status=${status}&sort=${key}&direction=${direction}&limit=${PAGE}&offset=${page * PAGE}`,
        ),
      );
      const isDrafts = kind === 'drafts';
      return {
        rows: asList(items).map((one) => ({ ...readCampaign(one), ...(isDrafts && readDraft(one)) })),
        count: asNumber(count),
      };
    },
    moveToFolder: (kind: LibraryKind, id: string, folder: string) =>
      request(route`/api/audience/campaign-library/${kind}/${id}/folder`, {
        method: 'PATCH',
        body: { folder_id: folder || null },
      }),
    resume(id: string) {
      const path = route`/api/audience/campaigns/${id}/run`;
      return orFound<unknown>(
        path,
        () => request(path, { method: 'POST' }),
        async () => (await statusOf(id)) !== 'paused' || undefined,
      );
    },
    campaign: async (id: string) => readDetails(await request(route`/api/audience/campaigns/${id}`)),
    experiment: async (id: string) =>
      readExperiment(await request(route`/api/audience/campaigns/${id}/email-experiment`)),

    /** The whole draft, for the composer. */
    async draft(id: string) {
      const { draft } = asRecord(await request(route`/api/audience/campaign-drafts/${id}`));
      return { id, revision: asNumber(asRecord(draft).revision), form: asRecord(draft).form };
    },
    /** The campaign with all its fields, for the composer. */
    fieldsOf: async (id: string) =>
      asRecord(asRecord(await request(route`/api/audience/campaigns/${id}`)).campaign),
    async drafts(offset: number) {
      const answer = asRecord(
        await request(route`/api/audience/campaign-drafts?limit=${PAGE}&offset=${offset}`),
      );
      return { rows: asList(answer.drafts).map(readDraft), hasMore: answer.has_more === true };
    },

    async scheduled({ withPast, sort: { key, direction }, search, channel }: ScheduledQuery, offset: number) {
      const answer = asRecord(
        await request(
          route`/api/audience/campaigns/scheduled?include_closed=${String(withPast)}&limit=${PAGE}&offset=${offset}&sort=${key}&direction=${direction}&search=${search}&channel=${channel || 'all'}`,
        ),
      );
      return { rows: asList(answer.campaigns).map(readCampaign), hasMore: answer.has_more === true };
    },
    /** Pauses, resumes or cancels a send. The platform refuses if the send has changed since it was read. */
    setStatus: (id: string, status: 'paused' | 'queued' | 'cancelled', expected_updated_at: string) =>
      orIsSo(
        () =>
          request(route`/api/audience/campaigns/${id}/schedule`, {
            method: 'PATCH',
            body: { status, expected_updated_at },
            timeoutMs: PAUSE_LIMIT_MS,
          }),
        async () => (await statusOf(id)) === status,
      ),
  };
}
