// All requests of the tab "Capabilities & permissions".
import { route } from '../../../../shared/platform-path.ts';
import { asRecord } from '../../../screens/host/index.ts';
import { isAsSent, orFound } from '../../../shared/unanswered.ts';
import { voiceFlowsRequest } from '../request.ts';
import {
  readCheck,
  readProposal,
  readSchema,
  readServiceCatalog,
  readServiceState,
  type CapabilityServiceState,
  type VoiceCapabilityConfiguration,
} from './records.ts';

export interface ChatMessage {
  role: 'user' | 'assistant';
  content: string;
}

/** Requests about what the voice agent `id` may read and do in calls. */
export const capabilitiesOf = (id: string) => ({
  state: async () => readServiceState(await voiceFlowsRequest(route`/profiles/${id}/service`)),
  catalog: async () => readServiceCatalog(await voiceFlowsRequest(route`/profiles/${id}/service/catalog`)),
  schema: async (app: string, entity: string) =>
    readSchema(
      await voiceFlowsRequest(route`/profiles/${id}/service/entities?app_id=${app}&entity=${entity}`),
    ),
  /**
   * `tokens` are the access tokens typed since the last save, by endpoint. `held` is the state before the save, from
   * which the fields are taken that the answer lacks.
   */
  async save(
    held: CapabilityServiceState,
    configuration: VoiceCapabilityConfiguration,
    tokens: Record<string, string>,
  ) {
    const { version } = held;
    const path = route`/profiles/${id}/service`;
    const answer = await orFound(
      path,
      () => voiceFlowsRequest(path, { method: 'PUT', body: { version, configuration, tokens } }),
      async () => {
        const now = asRecord(await voiceFlowsRequest(path));
        return now.version !== version && isAsSent(now.configuration, configuration) ? now : undefined;
      },
    );
    return readServiceState({ ...held, ...asRecord(answer) });
  },
  /** Asks the outside service what became of an action. */
  checkAction: (receipt: string) =>
    voiceFlowsRequest(route`/profiles/${id}/service/actions/${receipt}/status`, { method: 'ASK' }),
  propose: async (
    version: unknown,
    asked: {
      message: string;
      app_ids: string[];
      history: ChatMessage[];
      configuration: VoiceCapabilityConfiguration;
    },
  ) =>
    readProposal(
      await voiceFlowsRequest(route`/profiles/${id}/service/propose`, {
        method: 'ASK',
        body: { version, ...asked },
      }),
    ),
  check: async (configuration: VoiceCapabilityConfiguration) =>
    readCheck(
      await voiceFlowsRequest(route`/profiles/${id}/service/check`, {
        method: 'ASK',
        body: { configuration },
      }),
    ),
});

export type Capabilities = ReturnType<typeof capabilitiesOf>;
