// All requests to the platform about calling campaigns. These belong to the account, not to one business.
import { route, type Route } from '../../../../shared/platform-path.ts';
import { orIsSo, PAUSE_LIMIT_MS } from '../../../shared/unanswered.ts';
import { platformFetch } from '../../runtime/index.ts';
import { voiceCampaignsRequest as request } from '../request.ts';
import type { ChosenList } from './contact-file.ts';
import {
  readAttestation,
  readCampaign,
  readCampaigns,
  readContacts,
  readDoNotCall,
  readEstimate,
  readOptions,
  readPreview,
  readRehearsals,
  readResult,
  readStats,
  type VoiceCampaign,
  type VoiceCampaignConfig,
} from './records.ts';

interface ListUpload extends ChosenList {
  default_country: string;
  /** Where these people agreed to be called. Needed only if `safety.applies` is true in the campaign options. */
  consent_source?: string;
}

interface ContactFilter {
  status?: string;
  q?: string;
  limit: number;
}

export const campaignsApi = {
  list: async () => readCampaigns(await request(route``)),
  options: async () => readOptions(await request(route`/options`)),
  campaign: async (id: string) => readCampaign(await request(route`/${id}`)),
  create: async (config: VoiceCampaignConfig) =>
    readCampaign(await request(route``, { method: 'POST', body: { config } })),
  save: async ({ id, version }: VoiceCampaign, config: VoiceCampaignConfig) =>
    readCampaign(await request(route`/${id}`, { method: 'PUT', body: { version, config } })),
  estimate: async (config: VoiceCampaignConfig, contacts: number) =>
    readEstimate(await request(route`/estimate?contacts=${contacts}`, { method: 'ASK', body: { config } })),

  previewList: async (id: string, list: ListUpload) =>
    readPreview(await request(route`/${id}/contacts`, { method: 'ASK', body: { ...list, preview: true } })),
  addList: async (id: string, list: ListUpload) =>
    readResult(await request(route`/${id}/contacts`, { method: 'POST', body: { ...list, preview: false } })),
  contacts: async (id: string, { status, q, limit }: ContactFilter) =>
    readContacts(await request(route`/${id}/contacts?status=${status}&q=${q}&limit=${limit}`)),
  attestation: async (id: string) => readAttestation(await request(route`/${id}/attestation`)),
  attest: (id: string, body: object) => request(route`/${id}/attestation`, { method: 'SET', body }),
  setStatus: (id: string, status: 'running' | 'paused' | 'stopped') =>
    orIsSo(
      () => request(route`/${id}/status`, { method: 'SET', body: { status }, timeoutMs: PAUSE_LIMIT_MS }),
      async () => (await campaignsApi.campaign(id)).status === status,
    ),

  stats: async (path: string, options?: { signal: AbortSignal }) => {
    const askedAt = Date.now();
    return { ...readStats(await request(path as Route, options)), askedAt };
  },
  rehearsals: async (id: string) => readRehearsals(await request(route`/${id}/rehearsals`)),
  rehearse: (id: string) => request(route`/${id}/rehearsal`, { method: 'POST' }),
  async results(id: string): Promise<Blob> {
    const answer = await platformFetch(route`/api/voice-campaigns/${id}/export`);
    if (!answer.ok) throw new Error(`http_${answer.status}`);
    const { platformCsv } = await import('../../../shared/platform-csv.ts');
    return platformCsv(await answer.text());
  },

  doNotCall: async () => readDoNotCall(await request(route`/dnc`)),
  forbid: (phone: string) => request(route`/dnc`, { method: 'SET', body: { phone } }),
  allow: (phone: string) => request(route`/dnc/${phone}`, { method: 'DELETE' }),
};
