// Earlier conversations: searching them, the archive, what their runs did, and continuing from an earlier message.
import { randomUUID } from 'node:crypto';
import type { ActivityLogRun, ConversationSearchHit } from '../../app/src/shared/records/chat.ts';
import type { Agent, Businesses } from '../businesses/businesses.ts';
import { limitOf, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Conversation, ConversationStore, Message } from './conversation-store.ts';
import type { Conversations } from './conversations.ts';

const SUMMARIZE_FROM = 200;
export const CREDITS_OF_A_RUN = 4;

export function conversationHistory(
  store: ConversationStore,
  { agentsOf, agentOf }: Businesses,
  { conversationOf, summary, loggedRuns }: Conversations,
): Routes {
  const rewinds = new Map<
    string,
    { conversation: Conversation; hidden: Message[]; runs: ActivityLogRun[] }
  >();

  const conversationsOf = (agents: Agent[]) =>
    agents.flatMap(({ id, name }) =>
      store.of(id).map((conversation) => ({ conversation, agent_id: id, agent_name: name })),
    );

  /** The newest matching message of each conversation. */
  function search(call: Call, agents: Agent[]) {
    const words = (call.query.get('q') ?? '').toLowerCase();
    const hits = conversationsOf(agents).flatMap(({ conversation, ...agent }): ConversationSearchHit[] => {
      const found =
        words && conversation.messages.findLast(({ content }) => content.toLowerCase().includes(words));
      if (!found) return [];
      const from = found.content.lastIndexOf(' ', found.content.toLowerCase().indexOf(words) - 40) + 1;
      const snippet = found.content.slice(from, from + 140);
      return [
        {
          ...agent,
          conversation_id: conversation.id,
          conversation_title: conversation.title,
          snippet,
          created_at: found.created_at,
        },
      ];
    });
    return { body: { hits: hits.slice(0, limitOf(call, 20)) } };
  }

  function atMessage(call: Call) {
    const conversation = conversationOf(call);
    const place = conversation.messages.findIndex(({ id }) => id === call.body.message_id);
    if (place < 0) throw new Refusal(404, 'Message not found');
    return { conversation, place };
  }

  function refuseWhileWorking(conversation: Conversation) {
    if (summary(conversation).live_state === 'working') throw new Refusal(409, 'run_in_progress');
  }

  /** The runs of a conversation, newest first. Replies without a logged run get one without steps. */
  function runsOf(conversation: Conversation): ActivityLogRun[] {
    const logged = loggedRuns(conversation);
    const others = runsBehindReplies(conversation).filter(
      (run) => !logged.some(({ run_id }) => run_id === run.run_id),
    );
    return [...others, ...logged]
      .sort(byTime)
      .reverse()
      .map((run) => ({
        channel: conversation.channel ?? 'agent_chat',
        model: 'practice-standard',
        credits_burned: CREDITS_OF_A_RUN,
        reply: conversation.messages.findLast(({ run_id }) => run_id === run.run_id)?.content,
        ...run,
      }));
  }

  return {
    'GET /api/agents/{agent}/messages/search': (call) => search(call, [agentOf(call)]),
    'GET /api/agents/conversations/search': (call) => search(call, agentsOf(call)),
    'GET /api/agents/conversations/archived': (call) => {
      const conversations = conversationsOf(agentsOf(call))
        .filter(({ conversation }) => conversation.archived)
        .map(({ conversation, ...agent }) => ({
          ...summary(conversation),
          ...agent,
          archived_at: conversation.archived_at ?? conversation.updated_at,
        }))
        .sort((one, other) => other.archived_at.localeCompare(one.archived_at));
      return { body: { conversations: conversations.slice(0, limitOf(call, 200)) } };
    },

    'POST /api/agents/{agent}/conversations/{conversation}/branch': (call) => {
      const { conversation, place } = atMessage(call);
      const kept = conversation.messages.slice(0, place + 1).map(({ id: _, ...message }) => message);
      const branch = store.add(conversation.agent_id, conversation.title, kept);
      return { body: { conversation: summary(branch), conversation_id: branch.id } };
    },
    'POST /api/agents/{agent}/conversations/{conversation}/rewind': (call) => {
      const { conversation, place } = atMessage(call);
      const [rewind_id, hidden] = [randomUUID(), conversation.messages.slice(place)];
      refuseWhileWorking(conversation);
      const { runs = [], messages } = conversation;
      const isHidden = ({ created_at = '' }: ActivityLogRun) => created_at >= (hidden[0]?.created_at ?? '');
      rewinds.set(rewind_id, { conversation, hidden, runs: runs.filter(isHidden) });
      store.change(conversation, {
        messages: messages.slice(0, place),
        runs: runs.filter((run) => !isHidden(run)),
      });
      return { body: { rewind_id, hidden: hidden.length } };
    },
    'POST /api/agents/{agent}/conversations/{conversation}/rewind/restore': (call) => {
      const [conversation, id] = [conversationOf(call), String(call.body.rewind_id)];
      const rewind = rewinds.get(id);
      if (rewind?.conversation !== conversation)
        throw new Refusal(404, 'Nothing was taken back under this id');
      refuseWhileWorking(conversation);
      rewinds.delete(id);
      store.change(conversation, {
        messages: [...conversation.messages, ...rewind.hidden].sort(byTime),
        runs: [...(conversation.runs ?? []), ...rewind.runs].sort(byTime),
      });
      return { body: { restored: rewind.hidden.length } };
    },
    'POST /api/agents/{agent}/conversations/{conversation}/continue-new': (call) => {
      const { agent_id, title, messages } = conversationOf(call);
      const content = `Continuing from "${title}" (${messages.length} messages).`;
      return { body: { conversation_id: store.add(agent_id, title, [{ role: 'assistant', content }]).id } };
    },

    'GET /api/agents/{agent}/conversations/{conversation}/usage': (call) => {
      const conversation = conversationOf(call);
      const messages = conversation.messages.length;
      return {
        body: {
          messages,
          fill: Math.min(1, messages / SUMMARIZE_FROM),
          credits: runsOf(conversation).length * CREDITS_OF_A_RUN,
          summarize_from: SUMMARIZE_FROM,
          summarized_messages: Math.max(0, messages - SUMMARIZE_FROM),
        },
      };
    },
    'GET /api/agents/{agent}/conversations/{conversation}/activity-log': (call) => ({
      body: { runs: runsOf(conversationOf(call)).slice(0, limitOf(call, 40)), delegations: [] },
    }),
  };
}

const byTime = (one: { created_at?: string }, other: { created_at?: string }) =>
  (one.created_at ?? '').localeCompare(other.created_at ?? '');

/** A run for each message of the owner that got a reply. */
function runsBehindReplies({ messages }: Conversation): ActivityLogRun[] {
  return messages.flatMap((reply, place) => {
    const asked = messages[place - 1];
    if (reply.role !== 'assistant' || asked?.role !== 'user') return [];
    return {
      run_id: reply.run_id ?? `run-${reply.id}`,
      status: 'completed',
      created_at: asked.created_at,
      finished_at: reply.created_at,
      trigger: asked.content,
      reply: reply.content,
      events: [],
      tools: [],
    };
  });
}
