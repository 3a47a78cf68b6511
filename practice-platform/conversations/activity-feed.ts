// What each agent is doing, read from the records that the chat and the panels change.
import type { Agent, Businesses } from '../businesses/businesses.ts';
import { timeIn, type Call, type Routes } from '../server/routes.ts';
import type { Waiting } from '../waiting/waiting.ts';
import type { Conversation, ConversationStore } from './conversation-store.ts';
import type { Conversations } from './conversations.ts';

interface Standing {
  agent_id?: string;
  title?: string;
  status?: string;
  next_run_at?: string;
  last_error?: string;
}

/** The areas that keep tasks, goals and flows put their lists here. */
export const standingLists = (): Partial<
  Record<'tasks' | 'goals' | 'flows', (call: Call) => Standing[]>
> => ({});

const statuses: Record<string, string> = {
  working: 'running',
  waiting: 'awaiting_user_input',
  done: 'completed',
  failed: 'failed',
};

export function activityFeed(
  store: ConversationStore,
  { agentsOf, agentRecord }: Businesses,
  { summary, liveStatuses }: Conversations,
  waiting: Waiting,
  lists: ReturnType<typeof standingLists>,
): Routes {
  function workOf(conversation: Conversation) {
    const { id, title, live_state, created_at, updated_at } = summary(conversation);
    const isOpen = ['working', 'waiting'].includes(live_state);
    const status = statuses[live_state] ?? 'cancelled';
    return {
      id,
      title,
      status,
      conversation_id: id,
      created_at,
      updated_at,
      finished_at: isOpen ? undefined : updated_at,
    };
  }

  function row(call: Call, agent: Agent) {
    const since = timeIn(-24);
    const conversations = store.of(agent.id);
    const standing = (kind: keyof typeof lists) =>
      lists[kind]?.(call).filter(({ agent_id }) => agent_id === agent.id) ?? [];
    const tasks = standing('tasks');
    const runs = conversations
      .filter((one) => one.updated_at >= since && (one.runs?.length || summary(one).live_state))
      .map(workOf);
    const events = conversations.slice(0, 3).map(({ id, title, messages, updated_at }) => {
      const last = messages.at(-1);
      const isReply = last?.role === 'assistant';
      return {
        id: last?.id ?? id,
        event_type: isReply ? 'reply' : 'message',
        summary: `${isReply ? 'Replied' : 'Got a message'}: ${title}`,
        created_at: updated_at,
      };
    });
    const approvals = waiting.approvalsOf(agent.id);
    const live = liveStatuses(agent);
    return {
      agent: agentRecord(agent),
      runs,
      tasks,
      goals: standing('goals'),
      flows: standing('flows'),
      approvals: approvals.map(({ id, text, createdAt }) => ({
        id,
        title: text,
        status: 'pending',
        created_at: createdAt,
      })),
      events,
      last_event: events[0],
      delegations: store
        .all()
        .filter(({ handed_on_by, updated_at }) => handed_on_by === agent.id && updated_at >= since)
        .map((one) => ({
          ...workOf(one),
          id: `delegation-${one.id}`,
          parent_agent_id: agent.id,
          delegate_agent_id: one.agent_id,
          goal: one.title,
        })),
      next_run_at: tasks
        .flatMap(({ status, next_run_at }) => (status === 'active' && next_run_at) || [])
        .sort()[0],
      last_error: tasks.find(({ status }) => status === 'failed')?.last_error,
      completed_today: runs.filter(({ status }) => status === 'completed').length,
      pending_approvals: approvals.length,
      working_now_count: live.filter((status) => status === 'running').length,
      active_count: live.length,
    };
  }

  return {
    'GET /api/agents/operations': (call) => ({
      body: { agents: agentsOf(call).map((agent) => row(call, agent)) },
    }),
  };
}
