// Conversations, their messages and the runs that answer them.
import { cut } from '../../foundation/cut.ts';
import type { ConversationPatch } from '../../shared/chat-records.ts';
import { route } from '../../shared/platform-path.ts';
import { GET, PATCH, POST, type Rows } from '../pass-through.ts';

export const conversationRows: Rows = {
  'agents:conversations': (agent) => GET(route`/api/agents/${agent}/conversations?limit=30`),
  'agents:messages': (agent, id) => GET(route`/api/agents/${agent}/conversations/${id}/messages?limit=120`),
  'agents:messages-page': (agent, id, before = '') =>
    GET(route`/api/agents/${agent}/conversations/${id}/messages/page?limit=60&before_id=${before}`, {
      older: { on: [404], answer: { messages: [], has_more: false } },
    }),
  'conversations:update': (agent, id, patch) =>
    PATCH(route`/api/agents/${agent}/conversations/${id}`, allowedChanges(patch ?? {})),

  'runs:steer': (agent, run, note) => POST(route`/api/agents/${agent}/runs/${run}/steer`, { note }),
  'runs:cancel': (agent, run) => POST(route`/api/agents/${agent}/runs/${run}/cancel`, {}),
  'approvals:decide'(id, decision, note, anyBusiness) {
    const execute = decision === 'approve';
    return POST(
      route`/api/agents/approvals/${id}/${execute ? 'approve' : 'reject'}`,
      { execute, note: String(note ?? '') },
      { headers: anyBusiness === true ? { 'X-Business-Id': '' } : {} },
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
