// All requests for testing an agent, connecting its phone lines and saving it as a template.
import { route } from '../../../../shared/platform-path.ts';
import { asRecord, asText, listIn, texts } from '../../../screens/host/index.ts';
import { readTurn } from '../activity/records.ts';
import type { VoiceAgentProfile, VoiceFlowDocument } from '../records.ts';
import { voiceFlowsRequest } from '../request.ts';
import { readSimulation } from '../simulation.ts';
import { readPhoneOptions } from './phone-options.ts';

export interface PhoneLine {
  phone_number: string;
  status: string;
}

interface SavedTemplate {
  id: string;
  version: unknown;
  name: string;
  description: string;
  category: string;
}

interface TemplateForm {
  name: string;
  description: string;
  category: string;
  document: VoiceFlowDocument;
}

function readTemplate(value: unknown): SavedTemplate {
  const template = asRecord(value);
  return {
    ...texts(template, 'id', 'name', 'description', 'category'),
    version: template.version,
  };
}

export const testingApi = {
  phoneOptions: async () => readPhoneOptions(await voiceFlowsRequest(route`/phone-options`)),
  /** Calls the owner's phone, and returns the call's id. Name the engine only if there is a choice. */
  callMe: async ({ id, version }: VoiceAgentProfile, caller_number: string, conversation_engine?: string) => {
    const call = await voiceFlowsRequest(route`/profiles/${id}/call-me`, {
      method: 'POST',
      body: { version, caller_number, conversation_engine },
    });
    return asText(asRecord(call).call_id);
  },
  lines: async ({ id }: VoiceAgentProfile) =>
    listIn(await voiceFlowsRequest(route`/profiles/${id}/lines`), 'lines').map((value): PhoneLine => {
      const { phone_number, status } = asRecord(value);
      return { phone_number: asText(phone_number), status: asText(status) };
    }),
  connectLine: ({ id }: VoiceAgentProfile, number: string) =>
    voiceFlowsRequest(route`/profiles/${id}/lines`, { method: 'SET', body: { number } }),
  /** Sends a message in a test conversation. If it is sent again with the same request id, it counts only once. */
  turn: async (runId: string, version: number, request_id: string, message: string) =>
    readTurn(
      await voiceFlowsRequest(route`/runs/${runId}/turn`, {
        method: 'SET',
        body: { version, request_id, message },
      }),
    ),
  simulation: async (runId: string) => readSimulation(await voiceFlowsRequest(route`/runs/${runId}`)),
  savedTemplates: async (language: string) =>
    listIn(await voiceFlowsRequest(route`/templates?language=${language}`), 'templates')
      .filter((value) => asRecord(value).source === 'saved')
      .map(readTemplate),
  /**
   * Replaces the template `target`. If `target` is a text, creates a template, with that text as the id of the request:
   * a request that is sent again with the same id creates no second template.
   */
  saveTemplate: async (form: TemplateForm, target: SavedTemplate | string) =>
    readTemplate(
      typeof target === 'string'
        ? await voiceFlowsRequest(route`/templates`, {
            method: 'SET',
            body: { ...form, request_id: target },
          })
        : await voiceFlowsRequest(route`/templates/${target.id}`, {
            method: 'PUT',
            body: { ...form, version: target.version },
          }),
    ),
};
