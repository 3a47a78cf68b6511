// All that the map of a business system (its page, posts and phone agent) asks of the platform.
import { route } from '../../../../shared/platform-path.ts';
import { asRecord, asText, texts, type ScreenContext } from '../../host/index.ts';
import { readSystem, readSystems, type Stage } from './system.ts';

export type CallRequest = { phone: string; name: string } | { customer_id: string };

export interface NumberStatus {
  state: string;
  number: string;
  /** The code that the owner has to type during the call. The platform names it only when the call starts. */
  code: string;
}

export type SystemCalls = ReturnType<typeof systemCalls>;

export function systemCalls({ get, api }: ScreenContext) {
  const readStatus = (answer: unknown): NumberStatus => texts(answer, 'state', 'number', 'code');
  return {
    systems: async () => readSystems(await get('/api/agents/business-systems')),
    system: async (id: string) => readSystem(await get(route`/api/agents/business-systems/${id}`)),
    move: (id: string, customer: string, stage: Stage) =>
      api('PUT', route`/api/agents/business-systems/${id}/customers/${customer}`, { stage }),
    callMe: (id: string) => api('POST', route`/api/agents/business-systems/${id}/call-me`, {}),
    consent: (id: string, text: string) =>
      api('POST', route`/api/agents/business-systems/${id}/confirm-calls`, { text }),
    async call(id: string, request: CallRequest) {
      const { state, at } = asRecord(
        await api('POST', route`/api/agents/business-systems/${id}/call`, request),
      );
      return { isLater: state === 'later', at: asText(at) };
    },
    proveNumber: async (phone: string, country: string) =>
      readStatus(await api('POST', '/api/agents/business-number', { phone, country })),
    numberStatus: async () => readStatus(await get('/api/agents/business-number')),
  };
}
