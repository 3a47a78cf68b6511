import { route } from '../../../../shared/platform-path.ts';
import { asRecord, asText } from '../../../screens/host/index.ts';
import { isAsSent, orFound } from '../../../shared/unanswered.ts';
import type { VoiceFlowDocument } from '../records.ts';
import { voiceFlowsRequest } from '../request.ts';
import {
  readActivity,
  readCatalog,
  readNamedList,
  readPreview,
  readWebhook,
  type LeadWebhookConfiguration,
} from './records.ts';

/** Requests about one voice agent. */
export const connectionsOf = (id: string) => ({
  catalog: async () => readCatalog(await voiceFlowsRequest(route`/profiles/${id}/connections/catalog`)),
  activity: async () => readActivity(await voiceFlowsRequest(route`/profiles/${id}/connections`)),
  documents: async (notebook: string) =>
    readNamedList(await voiceFlowsRequest(route`/profiles/${id}/knowledge/${notebook}`), 'documents'),
  async excerpt(notebook: string, document: string) {
    const answer = asRecord(
      await voiceFlowsRequest(route`/profiles/${id}/knowledge/${notebook}/${document}`),
    );
    return { id: document, text: asText(answer.text), truncated: answer.truncated === true };
  },
  /** Shows what would follow a call. Nothing is done. */
  preview: async (document: VoiceFlowDocument, facts: Record<string, string>) =>
    readPreview(
      await voiceFlowsRequest(route`/profiles/${id}/connections/preview`, {
        method: 'ASK',
        body: { document, facts },
      }),
    ),
  setStatus: (version: unknown, status: 'active' | 'paused') =>
    voiceFlowsRequest(route`/profiles/${id}/connections/status`, {
      method: 'PUT',
      body: { version, status },
    }),
  retryHandoff: (event: string) =>
    voiceFlowsRequest(route`/profiles/${id}/connections/${event}/retry`, { method: 'POST' }),
  webhook: async () => readWebhook(await voiceFlowsRequest(route`/profiles/${id}/webhook`)),
  /**
   * Returns the signing secret if the platform made a new one, which it tells only in this answer. `isLost`: the
   * settings were saved but the answer never arrived.
   */
  async saveWebhook(configuration: LeadWebhookConfiguration, rotate_secret: boolean) {
    const { version, url, enabled, fields } = configuration;
    const path = route`/profiles/${id}/webhook`;
    const answer = await orFound(
      path,
      () =>
        voiceFlowsRequest(path, { method: 'PUT', body: { version, url, enabled, fields, rotate_secret } }),
      async () => {
        const { configuration: now } = asRecord(await voiceFlowsRequest(path));
        const isSaved = asRecord(now).version !== version && isAsSent(now, { url, enabled, fields });
        return isSaved ? { isLost: rotate_secret || !version } : undefined;
      },
    );
    const { signing_secret, isLost } = asRecord(answer);
    return { secret: asText(signing_secret), isLost: isLost === true };
  },
  retryDelivery: (delivery: string) =>
    voiceFlowsRequest(route`/profiles/${id}/webhook/${delivery}/retry`, { method: 'POST' }),
});

export type Connections = ReturnType<typeof connectionsOf>;
