// All that the tab "Connections" asks of the platform.
import { route } from '../../../../shared/platform-path.ts';
import { asRecord, asText } from '../../../screens/host/index.ts';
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

/** Of one voice agent. */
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
  /** Shows what would follow; nothing is done. */
  preview: async (document: VoiceFlowDocument, facts: Record<string, string>) =>
    readPreview(
      await voiceFlowsRequest(route`/profiles/${id}/connections/preview`, {
        method: 'POST',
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
  /** Answers the signing secret where the platform has made a new one. It tells it only here. */
  async saveWebhook(configuration: LeadWebhookConfiguration, rotate_secret: boolean) {
    const { version, url, enabled, fields } = configuration;
    const answer = await voiceFlowsRequest(route`/profiles/${id}/webhook`, {
      method: 'PUT',
      body: { version, url, enabled, fields, rotate_secret },
    });
    return asText(asRecord(answer).signing_secret);
  },
  retryDelivery: (delivery: string) =>
    voiceFlowsRequest(route`/profiles/${id}/webhook/${delivery}/retry`, { method: 'POST' }),
});

export type Connections = ReturnType<typeof connectionsOf>;
