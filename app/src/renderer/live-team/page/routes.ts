// Routes of the platform that several parts of the live team use.
import type { Method } from '../../../shared/records/screen.ts';
import { LANG } from '../words/language.ts';
import { DESKTOP_DEVICE } from './environment.ts';
import { api, type CallOptions } from './platform-access.ts';
import { enc, str } from './text.ts';

/** What is sent in addition to the text of a command. */
export interface CommandExtras {
  langText?: string;
  imageRefs?: string[];
  title?: string;
}

/**
 * Where the page reads the agents, their current activities and the work that they hand on: from the platform or, for
 * development, from a stored data file (`FIXTURE`).
 */
export interface DataSource {
  agents(): Promise<unknown>;
  ops(): Promise<unknown>;
  dels(): Promise<unknown>;
}

export const agentPath = (id: string) => `/api/agents/${enc(id)}`;
const to = (method: Method) => (path: string, body: unknown, timeout: number) =>
  api(path, { method, body, timeout });
const [post, put, ask, set] = [to('POST'), to('PUT'), to('ASK'), to('SET')];
const list: CallOptions = { lane: 'poll', whole: true, onlyNews: true };

/** The request for sending a message. `title` is only used for a new conversation. */
export function startBody(message: string, more?: CommandExtras) {
  const { langText, imageRefs = [], title } = more ?? {};
  const metadata = {
    source_ui: 'agents_live',
    ui_language: LANG,
    suppress_unstructured_ack: true,
    ...(DESKTOP_DEVICE && { device_id: DESKTOP_DEVICE }),
  };
  return {
    message,
    channel: 'agent_chat',
    metadata,
    ...(more && { language_input_text: str(langText) }),
    ...(imageRefs.length && { image_refs: imageRefs }),
    ...(title && { title }),
  };
}

export const Live = {
  agents: () => api('/api/agents?include_archived=false', { whole: true }),
  /** Gets the agent that manages all others. This call also makes the platform update what that agent knows of them. */
  manager: () => ask('/api/agents/manager', {}, 30_000),
  /** Changes the agent itself, such as its name or its status. */
  change: (id: string, fields: object) => put(agentPath(id), fields, 30_000),
  /** Sets the agent to which this one reports. An empty id stands for the owner. */
  setParent: (id: string, manager_agent_id: string) =>
    put(`${agentPath(id)}/manager`, { manager_agent_id }, 30_000),
  ops: () => api('/api/agents/operations?limit=200', list),
  dels: () => api('/api/agents/delegations?limit=120', list),

  start(id: string, message: string, conversation: string, more?: CommandExtras) {
    const { title, ...others } = startBody(message, more);
    const place = conversation ? { conversation_id: conversation } : { ...(title && { title }) };
    return post(`${agentPath(id)}/chat/start`, { ...others, ...place }, 60_000);
  },
  /** One sentence in which the agent confirms what it has understood. */
  ack: (id: string, run: string, conversation_id: string, message_id: string) =>
    ask(`${agentPath(id)}/runs/${enc(run)}/context-ack`, { conversation_id, message_id }, 30_000),
  events: (id: string, run: string, after: string) =>
    api(`${agentPath(id)}/runs/${enc(run)}/events?${after ? `after_id=${enc(after)}&` : ''}limit=100`),
  messages: (id: string, conversation: string, options?: CallOptions) =>
    api(`${agentPath(id)}/conversations/${enc(conversation)}/messages?limit=20`, options),
  approvals: (limit: number, agentId = '') =>
    api(
      `/api/agents/approvals?status=pending&limit=${limit}${agentId && `&agent_id=${enc(agentId)}`}&lang=${enc(LANG)}`,
      { timeout: 30_000 },
    ),
  decide: (approval: string, approve: boolean) =>
    post(
      `/api/agents/approvals/${enc(approval)}/${approve ? 'approve' : 'reject'}`,
      { execute: approve, note: '' },
      180_000,
    ),
  stop: (id: string, run: string) => set(`${agentPath(id)}/runs/${enc(run)}/cancel`, { note: '' }, 30_000),
  thread: (id: string, conversation: string) =>
    api(`${agentPath(id)}/conversations/${enc(conversation)}/messages?limit=120`),
  steps: (id: string, run: string, after: string) =>
    api(`${agentPath(id)}/runs/${enc(run)}/events?${after ? `after_id=${enc(after)}&` : ''}limit=300`, {
      timeout: 20_000,
    }),
  access: (id: string, conversation: string) =>
    api(`${agentPath(id)}/action-requests?conversation_id=${enc(conversation)}`),
  grantAccess: (id: string, request: string, instance_id: string) =>
    post(
      `${agentPath(id)}/action-requests/${enc(request)}/grant`,
      instance_id ? { instance_id } : {},
      60_000,
    ),
  dismissAccess: (id: string, request: string) =>
    post(`${agentPath(id)}/action-requests/${enc(request)}/dismiss`, {}, 30_000),
  instances: (provider: string) => api(`/api/connections/instances?provider=${enc(provider)}`),
  conversations: (id: string, options?: CallOptions) =>
    api(`${agentPath(id)}/conversations?limit=20`, options),
};
