// Spoken conversations with an agent, which sends its whole answer at once and asks before it writes to somebody.
import type { Ground } from '../ground.ts';
import { asText, Refusal, type Routes } from '../server/routes.ts';

const SPOKEN = 'Two invoices are open, and the mill delivers on Thursday.';

export function spokenChat({ businesses, conversations, conversationStore: store, waiting }: Ground): Routes {
  return {
    'POST /api/agents/{agent}/chat': (call) => {
      const agent = businesses.agentOf(call);
      const message = asText(call.body.message);
      if (!message) throw new Refusal(422, 'A message needs words');
      const known = asText(call.body.conversation_id);
      const conversation = known
        ? conversations.conversationOf(call, known)
        : store.add(agent.id, message.slice(0, 60));
      store.change(conversation, { channel: 'voice' });
      store.write(conversation, { role: 'user', content: message, metadata: {} });

      const [, to] = /\b(?:tell|write to|email)\s+(?:the\s+)?(\w+)/i.exec(message) ?? [];
      if (to)
        waiting.addWaiting({
          type: 'approval',
          agentId: agent.id,
          conversationId: conversation.id,
          text: `Send a message to ${to} — ${message}`,
          more: { action: { tool: 'email.send', to, subject: 'Our order' }, action_type: 'email.send' },
        });
      const reply = to ? `The message to ${to} is ready. May I send it?` : SPOKEN;
      store.write(conversation, { role: 'assistant', content: reply, metadata: {} });
      return { body: { result: { reply }, conversation: { id: conversation.id } } };
    },
  };
}
