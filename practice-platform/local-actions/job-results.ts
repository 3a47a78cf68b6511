// What an AI program on the owner's computer sends while it works for an agent: notes, and files it has made.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { LocalActions } from './local-actions.ts';

export function jobResults({ accountOf }: Accounts, actions: LocalActions, store: ConversationStore): Routes {
  const uploaded = new Map<string, File>();
  function keepFile(call: Call) {
    accountOf(call);
    const { file } = call.body;
    if (!(file instanceof File)) throw new Refusal(422, 'An upload needs a file');
    const id = randomUUID();
    uploaded.set(id, file);
    return { body: { download_url: `/api/agents/files/uploaded/${id}/${encodeURIComponent(file.name)}` } };
  }

  return {
    'POST /api/desktop/actions/{action}/note': (call) => {
      accountOf(call);
      const asked = actions.askedActions().find(({ action }) => action.id === call.ids.action);
      if (!asked) throw new Refusal(404, 'Action not found');
      const conversation = store.all().find(({ id }) => id === asked.action.conversation_id);
      const content = `**${asText(call.body.agent_name)}:** ${asText(call.body.text)}`;
      if (conversation)
        store.write(conversation, { role: 'assistant', content, metadata: { source: 'local_ai_note' } });
      return {};
    },
    'POST /api/desktop/files/upload': keepFile,
    'POST /api/desktop/video/upload': keepFile,
    'GET /api/agents/files/uploaded/{id}/{name}': async (call) => {
      accountOf(call);
      const file = uploaded.get(call.ids.id ?? '');
      if (!file) throw new Refusal(404, 'File not found');
      return { headers: { 'content-type': file.type }, body: Buffer.from(await file.arrayBuffer()) };
    },
  };
}
