// Requests about conversations, their messages and the runs that answer them.
import { noteRunStopped } from '../../local-actions/still-wanted.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { route } from '../../shared/platform-path.ts';
import type { ConversationPatch } from '../../shared/records/chat.ts';
import { ASK, GET, PATCH, POST, SET, PUT, type Rows } from '../pass-through.ts';

/**
 * An older platform refuses to branch or rewind a conversation with a 405, or with a 404 whose text is "Not Found". A
 * 404 with another text means that the conversation, or the chat message in it, is gone.
 */
const turnsUnknown = { older: { on: [405, '404 Not Found'], answer: {} } } as const;

export const conversationRows: Rows = {
  'agents:conversations': (agent) => GET(route`/api/agents/${agent}/conversations?limit=30`),
  'agents:messages-page': (agent, id, before = '') =>
    GET(route`/api/agents/${agent}/conversations/${id}/messages/page?limit=60&before_id=${before}`, {
      older: { on: [404], answer: { messages: [], has_more: false } },
    }),
  'conversations:update': (agent, id, patch) =>
    PATCH(route`/api/agents/${agent}/conversations/${id}`, allowedChanges(patch)),
  'conversations:archived': () =>
    GET(route`/api/agents/conversations/archived?limit=200`, {
      older: { on: [404, 405], answer: { conversations: [] } },
    }),
  'agents:activity-log': (agent, id) =>
    GET(route`/api/agents/${agent}/conversations/${id}/activity-log?limit=40`),

  'agents:search': (agent, words) =>
    GET(route`/api/agents/${agent}/messages/search?limit=12&q=${cut(words, 200)}`, {
      older: { on: [404], answer: { hits: [] } },
    }),
  'conversations:search-all': (words) =>
    GET(route`/api/agents/conversations/search?limit=20&q=${cut(words, 200)}`, {
      older: { on: [404, 405], answer: { hits: [] } },
    }),

  'conversations:branch': (agent, id, message) =>
    POST(
      route`/api/agents/${agent}/conversations/${id}/branch`,
      { message_id: cut(message, 80) },
      turnsUnknown,
    ),
  'conversations:rewind': (agent, id, message) =>
    SET(
      route`/api/agents/${agent}/conversations/${id}/rewind`,
      { message_id: cut(message, 80) },
      turnsUnknown,
    ),
  'conversations:restore': (agent, id, rewind) =>
    SET(
      route`/api/agents/${agent}/conversations/${id}/rewind/restore`,
      { rewind_id: cut(rewind, 80) },
      turnsUnknown,
    ),

  'composer:model': (agent) => GET(route`/api/agents/${agent}/model-choice`, { timeoutMs: 10_000 }),
  'composer:set-model': (agent, model) =>
    PUT(route`/api/agents/${agent}/model-choice`, { model: textOrJson(model) }),
  'composer:set-depth': (agent, depth) =>
    PUT(route`/api/agents/${agent}/model-choice`, { depth: textOrJson(depth) || 'normal' }),
  'composer:usage': (agent, id) =>
    GET(route`/api/agents/${agent}/conversations/${id}/usage`, { timeoutMs: 10_000 }),
  'composer:continue-new': (agent, id) =>
    POST(route`/api/agents/${agent}/conversations/${id}/continue-new`, {}, { timeoutMs: 90_000 }),

  'runs:cancel': (agent, run) =>
    SET(route`/api/agents/${agent}/runs/${run}/cancel`, {}, { afterwards: () => noteRunStopped(run) }),
  'browser:takeover': (agent, on) => SET(route`/api/agents/${agent}/browser/takeover`, { on: Boolean(on) }),
  'browser:input': (agent, action) => ASK(route`/api/agents/${agent}/browser/input`, action),

  'approvals:list': (agent, lang, most = 30) =>
    GET(route`/api/agents/approvals?status=pending&limit=${most}&agent_id=${agent || undefined}`, {
      headers: lang ? { 'X-Lang': lang } : {},
    }),
  'approvals:decide'(id, decision, note, anyBusiness) {
    const execute = decision === 'approve';
    return POST(
      route`/api/agents/approvals/${id}/${execute ? 'approve' : 'reject'}`,
      { execute, note: textOrJson(note) },
      { headers: anyBusiness === true ? { 'X-Business-Id': '' } : {}, settles: id },
    );
  },
};

function allowedChanges({ title, pinned, archived, group, read }: ConversationPatch): ConversationPatch {
  return {
    ...(typeof title === 'string' && { title: cut(title, 200) }),
    ...(typeof pinned === 'boolean' && { pinned }),
    ...(typeof archived === 'boolean' && { archived }),
    ...(typeof group === 'string' && { group: cut(group, 40) }),
    ...(read === true && { read }),
  };
}
