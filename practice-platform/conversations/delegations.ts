// Work that agents handed to each other. Each piece is a conversation of the agent that does it.
import type { Delegation } from '../../app/src/shared/records/agent.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { limitOf, timeIn, type Routes } from '../server/routes.ts';
import type { ConversationStore } from './conversation-store.ts';
import type { Conversations } from './conversations.ts';

export function delegationRoutes(
  store: ConversationStore,
  businesses: Businesses,
  { summary, runIn }: Conversations,
): Routes {
  const states: Record<string, string> = {
    working: 'running',
    waiting: 'awaiting_user_input',
    done: 'completed',
    failed: 'failed',
  };
  return {
    'GET /api/agents/delegations': (call) => {
      const delegations = businesses
        .agentsOf(call)
        .flatMap((doer) => store.of(doer.id).map((conversation) => ({ doer, conversation })))
        .filter(({ conversation }) => conversation.handed_on_by)
        .sort((a, b) => b.conversation.created_at.localeCompare(a.conversation.created_at))
        .slice(0, limitOf(call, 120))
        .map(({ doer, conversation }) => {
          const { id, title, live_state, created_at, updated_at } = summary(conversation);
          const isOver = !['working', 'waiting'].includes(live_state);
          return {
            id: `delegation-${id}`,
            parent_agent_id: conversation.handed_on_by,
            delegate_name: conversation.helper ?? doer.name,
            goal: title,
            status: states[live_state] ?? 'cancelled',
            created_at,
            finished_at: isOver ? updated_at : undefined,
          };
        });
      return { body: { delegations } };
    },
    'GET /api/agents/delegations/live': (call) => {
      const since = timeIn(-(Number(call.query.get('hours')) || 24));
      const delegations = businesses
        .openBusiness(call)
        .agents.flatMap((doer) => store.of(doer.id).map((conversation) => ({ doer, conversation })))
        .filter(({ conversation }) => conversation.handed_on_by && conversation.updated_at >= since)
        .sort((a, b) => b.conversation.created_at.localeCompare(a.conversation.created_at))
        .slice(0, limitOf(call, 120))
        .map(({ doer, conversation }): Delegation => {
          const { id, title, live_state, updated_at } = summary(conversation);
          return {
            id: `delegation-${id}`,
            parent_agent_id: conversation.handed_on_by,
            parent_run_id: conversation.handed_on_in,
            run_id: runIn(conversation),
            created_at: conversation.created_at,
            delegate_agent_id: doer.id,
            delegate_name: doer.name,
            delegate_archived: doer.status === 'archived',
            goal: `${doer.name}: ${title}`,
            live_state: live_state || 'cancelled',
            conversation_id: id,
            finished_at: ['working', 'waiting'].includes(live_state) ? undefined : updated_at,
            updated_at,
          };
        });
      return { body: { delegations } };
    },
  };
}
