// What each agent is doing, computed from the records that the chat and the panels change.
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

/**
 * The areas of the practice platform (`areas.ts`) that have tasks, goals or flows add a function here that lists them,
 * so that the activity feed can show them.
 */
export const standingLists = (): Partial<
  Record<'tasks' | 'goals' | 'flows', (call: Call) => Standing[]>
> => ({});

const statuses: Record<string, string> = {
  working: 'running',
  waiting: 'awaiting_user_input',
  done: 'completed',
  failed: 'failed',
};

const shownSteps = /^(tool_(started|error)|run_(completed|failed|blocked|cancelled)|awaiting_)/;

export function activityFeed(
  store: ConversationStore,
  { agentsOf, agentRecord }: Businesses,
  { summary, liveStatuses, loggedRuns }: Conversations,
  waiting: Waiting,
  lists: ReturnType<typeof standingLists>,
): Routes {
  function workOf(conversation: Conversation) {
    const { id, title, live_state, created_at, updated_at } = summary(conversation);
    const isOpen = ['working', 'waiting'].includes(live_state);
    const status = statuses[live_state] ?? 'cancelled';
    const latest = loggedRuns(conversation).at(-1);
    return {
      id: latest?.run_id ?? id,
      title,
      status,
      actor_type: conversation.handed_on_by ? 'agent' : 'owner',
      channel: conversation.channel ?? 'agent_chat',
      conversation_id: id,
      created_at: latest?.created_at ?? created_at,
      updated_at,
      finished_at: isOpen ? undefined : updated_at,
    };
  }

  /** Events of the last run in each of the agent's three latest conversations, newest first. */
  function stepsOf(conversations: Conversation[]) {
    return conversations
      .slice(0, 3)
      .flatMap((conversation) => {
        const waits = summary(conversation).live_state === 'waiting';
        return loggedRuns(conversation)
          .slice(-1)
          .map((run) => ({ ...run, ending: waits ? 'awaiting_user_input' : `run_${run.status}` }));
      })
      .flatMap(({ run_id, ending, finished_at, events = [] }) => {
        const steps = events.map(({ type, at, title, metadata }, index) => ({
          id: `${run_id}-step-${index}`,
          event_type: type,
          title,
          summary: title,
          metadata,
          created_at: at ?? '',
        }));
        const end = {
          id: `${run_id}-end`,
          event_type: ending,
          title: '',
          summary: '',
          metadata: {},
        };
        return finished_at ? [...steps, { ...end, created_at: finished_at }] : steps;
      })
      .filter(({ event_type }) => shownSteps.test(event_type))
      .sort((one, other) => other.created_at.localeCompare(one.created_at))
      .slice(0, 8);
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
      events: [...stepsOf(conversations), ...events],
      last_event: events[0],
      errors: agent.trouble ? 1 : 0,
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
      last_error: agent.trouble ?? tasks.find(({ status }) => status === 'failed')?.last_error,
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
