// What owners and agents wrote to each other, and the runs in which agents answer.
import { randomUUID } from 'node:crypto';
import { agentRecord, type Agent, type Businesses } from './businesses.ts';
import type { LocalActions } from './local-actions.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from './routes.ts';
import { startRun, type Run, type RunEnd } from './runs.ts';

interface Message {
  id: string;
  role: 'user' | 'assistant';
  content: string;
  metadata: Record<string, unknown>;
  created_at: string;
}

interface Conversation {
  id: string;
  title: string;
  agent: Agent;
  messages: Message[];
  activeRun?: Run;
}

export type Conversations = ReturnType<typeof openConversations>;

export function openConversations({ agentsOf, agentOf }: Businesses, localActions: LocalActions) {
  const conversations: Conversation[] = [];
  const runs = new Map<string, { run: Run; agent: Agent }>();

  const conversationsOf = (agent: Agent) => conversations.filter((one) => one.agent === agent);

  function conversationWith(id: unknown, agent: Agent) {
    const conversation = conversationsOf(agent).find((one) => one.id === id);
    if (!conversation) throw new Refusal(404, 'Conversation not found');
    return conversation;
  }

  function newConversation(agent: Agent, title: string) {
    const conversation: Conversation = { id: randomUUID(), title, agent, messages: [] };
    conversations.unshift(conversation);
    return conversation;
  }

  function write({ messages }: Conversation, role: Message['role'], content: string) {
    messages.push({ id: randomUUID(), role, content, metadata: {}, created_at: timeNow() });
  }

  function answerMessage(conversation: Conversation, message: string, deviceId: string) {
    const { agent } = conversation;
    write(conversation, 'user', message);
    const run = startRun({
      script: agent.script,
      message,
      computer: (runId) => ({
        can: (kind) => localActions.canDo(deviceId, kind),
        ask: (kind, payload) =>
          localActions.queueAction({
            kind,
            payload,
            device_id: deviceId,
            agent_id: agent.id,
            agent_name: agent.name,
            run_id: runId,
            conversation_id: conversation.id,
          }).outcome,
      }),
      said: (content) => write(conversation, 'assistant', content),
      ended() {
        conversation.activeRun = undefined;
        localActions.withdraw(run.id);
      },
    });
    conversation.activeRun = run;
    runs.set(run.id, { run, agent });
    return run;
  }

  function runOf(call: Call) {
    const found = runs.get(call.ids.run ?? '');
    if (!found || found.agent !== agentOf(call)) throw new Refusal(404, 'Run not found');
    return found.run;
  }

  const routes: Routes = {
    'GET /api/agents/operations': (call) => {
      const rows = agentsOf(call).map((agent) => ({
        agent: agentRecord(agent),
        pending_approvals: 0,
        working_now_count: conversationsOf(agent).filter(({ activeRun }) => activeRun).length,
      }));
      return { body: { agents: rows } };
    },
    'GET /api/agents/{agent}/conversations': (call) => {
      const newest = conversationsOf(agentOf(call)).slice(0, Number(call.query.get('limit') ?? 30));
      return { body: { conversations: newest.map(({ id, title }) => ({ id, title })) } };
    },
    'GET /api/agents/{agent}/conversations/{conversation}/messages': (call) => {
      const { messages, activeRun } = conversationWith(call.ids.conversation, agentOf(call));
      const newest = messages.slice(-Number(call.query.get('limit') ?? 120));
      return { body: { messages: newest, active_run: activeRun && { id: activeRun.id } } };
    },
    'POST /api/agents/{agent}/chat/start': (call) => {
      const agent = agentOf(call);
      const { conversation_id, metadata } = call.body;
      const message = asText(call.body.message);
      if (!message) throw new Refusal(422, 'A message needs words');
      const conversation = conversation_id
        ? conversationWith(conversation_id, agent)
        : newConversation(agent, message.slice(0, 60));
      if (conversation.activeRun) throw new Refusal(409, 'The agent still works on the last message');
      const run = answerMessage(conversation, message, asText(Object(metadata).device_id));
      return { body: { conversation: { id: conversation.id }, run_id: run.id } };
    },
    'GET /api/agents/{agent}/runs/{run}/events/stream': (call) => {
      const { query, gone } = call;
      const seconds = Number(query.get('timeout_seconds') ?? 90);
      return { events: runOf(call).follow(query.get('after_id') ?? '', seconds, gone) };
    },
    'POST /api/agents/{agent}/runs/{run}/cancel': (call) => {
      runOf(call).end('run_cancelled');
      return {};
    },
  };

  return {
    routes,
    activeRuns: () =>
      conversations.flatMap(({ title, agent, activeRun }) =>
        activeRun ? [{ id: activeRun.id, title, agentName: agent.name }] : [],
      ),
    endRun(id: string, as: RunEnd = 'run_completed') {
      const found = runs.get(id);
      if (!found) throw new Refusal(404, `There is no run "${id}"`);
      found.run.end(as);
    },
    endAllRuns() {
      for (const { run } of runs.values()) run.end('run_cancelled');
    },
  };
}
