/** The agents of the open business. A row hands one call on to the platform. */
import { api } from '../platform/client.ts';
import { answer } from './registry.ts';

export function registerAgentChannels() {
  answer('agents:operations', () => api('GET', '/api/agents/operations'));
  answer('agents:manager', () => api('POST', '/api/agents/manager'));
}
