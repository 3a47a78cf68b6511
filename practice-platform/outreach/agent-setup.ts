// The agent manager, the agent that manages all others, asks the owner scripted questions. Then it sets up an agent
// that answers customers.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, type Call, type Reply, type Routes } from '../server/routes.ts';
import type { Audience } from './records.ts';

interface Given {
  write(
    operation: string,
    change: (audience: Audience, call: Call) => unknown,
  ): (call: Call) => Promise<Reply>;
}

const words = {
  en: {
    hello: 'Hi! What should the agent do when a customer answers your campaign?',
    calls: 'Good. And if they ask for a phone call?',
    done: 'That’s all I need. You can create the agent now.',
    orders: 'Take orders and answer questions',
    other: 'Something else:',
    back: 'Offer a call back within the hour',
    knowledge: 'Olive Street Bakery bakes from 5 am and delivers in town on Fridays.',
  },
  he: {
    hello: 'היי! מה הסוכן צריך לעשות כשלקוח עונה לקמפיין?',
    calls: 'מצוין. ואם מבקשים שיחת טלפון?',
    done: 'זה כל מה שצריך. אפשר ליצור את הסוכן.',
    orders: 'לקבל הזמנות ולענות על שאלות',
    other: 'משהו אחר:',
    back: 'להציע שיחה חוזרת בתוך שעה',
    knowledge: 'המאפייה ברחוב הזית אופה מ־5 בבוקר ושולחת בעיר בימי שישי.',
  },
};

const chips = (...labels: string[]) => labels.map((label) => ({ label, message: label }));

export function agentSetupRoutes({ write }: Given): Routes {
  return {
    'POST /api/agents/setup-wizard/turn': write('agents.setup', (_, { body }) => {
      const say = body.lang === 'he' ? words.he : words.en;
      const state = Object(body.state) as Record<string, unknown>;
      const message = asText(body.message);
      if (message === '__start__' || !(body.history as unknown[]).some((one) => Object(one).role !== 'user'))
        return { state, reply: say.hello, quick_replies: chips(say.orders, say.other), checklist: [] };
      const next = asText(state.summary)
        ? { ...state, call_handling: message, summary: `${asText(state.summary)}\n${message}` }
        : { ...state, use_case: message, summary: message };
      const hasAll = 'call_handling' in next && !!next.call_handling;
      return {
        state: next,
        reply: hasAll ? say.done : say.calls,
        quick_replies: hasAll ? [] : chips(say.back),
        checklist: ['audience', 'use_case', 'calls', 'channel'].map((id) => ({
          id,
          status: id !== 'calls' || hasAll ? 'done' : 'pending',
        })),
      };
    }),
    'POST /api/agents/setup-wizard/complete': write('agents.create', (audience, { body }) => {
      const state = Object(body.state) as Record<string, unknown>;
      if (!state.use_case) throw new Refusal(422, 'Tell the agent manager what the agent is for');
      const { knowledge } = state.language === 'he' ? words.he : words.en;
      const name =
        asText(state.agent_name) || (state.language === 'he' ? 'תשובות לקמפיין' : 'Campaign replies');
      const agent = { id: `agent-${randomUUID()}`, name };
      audience.replyAgents.unshift(agent);
      return {
        agent: {
          ...{ ...agent, status: 'active' },
          metadata: {
            behavior: { type: state.audience },
            onboarding: { ...state, business_context: knowledge },
          },
        },
        setup_requirements: [
          {
            id: 'business_knowledge',
            label: 'Business knowledge',
            kind: 'review',
            action: 'knowledge_settings',
          },
        ],
      };
    }),
  };
}
