// Triggers, goals, skills and flows, which an owner sets up for agents once.
import { randomUUID } from 'node:crypto';
import type { Flow, FlowStep, Goal, Skill, Trigger } from '../../app/src/shared/records/panel.ts';
import type { Agent } from '../businesses/businesses.ts';
import { collection, sentIds, type Staff } from '../businesses/collection.ts';
import { standingLists } from '../conversations/activity-feed.ts';
import type { Ground } from '../ground.ts';
import { Refusal, type Call, type Routes } from '../server/routes.ts';

/** Only the bakery has entries at the start. */
const ofBakery =
  <Entry>(ready: (first: Staff, second: Staff) => Entry[]) =>
  (first: Staff, second: Staff) =>
    first.agent_id === 'agent-maya' ? ready(first, second) : [];

export function triggerRoutes({ businesses, conversations, server }: Ground): Routes {
  const webhookOf = (id: string) => `${server.address}/practice/triggers/${id}`;
  /** Callers of a webhook have no session, so its trigger and agent are stored when the owner gets the address. */
  const webhooks = new Map<string, { trigger: Trigger; agent: Agent }>();
  const fire = (call: Call, agent: Agent, { id, name, instructions }: Trigger) => ({
    body: conversations.startWork(call, agent, { title: name || id, instructions }),
  });
  const triggers = collection<Trigger>(businesses, {
    what: 'Trigger',
    listed: 'triggers',
    atStart: ofBakery((first) => [
      {
        id: 'trigger-order',
        ...first,
        name: 'New order on the website',
        trigger_type: 'webhook',
        status: 'active',
        instructions: 'Confirm the order and say when it will be ready.',
        webhook_url: webhookOf('trigger-order'),
      },
      {
        id: 'trigger-calendar',
        ...first,
        name: 'Calendar reminder',
        trigger_type: 'watch',
        status: 'active',
        instructions: 'Remind me what the event is, when, and where.',
      },
    ]),
    fresh: (sent) => ({
      ...sent,
      ...(sent.trigger_type === 'webhook' && { webhook_url: webhookOf(sent.id) }),
    }),
  });
  return {
    ...triggers.routes('/api/agents/{agent}/triggers'),
    'POST /api/agents/{agent}/triggers/{id}/run-now': (call) =>
      fire(call, businesses.agentOf(call), triggers.one(call)),
    'GET /api/agents/{agent}/triggers': (call) => {
      const listed = triggers.all(call);
      for (const trigger of listed)
        if (trigger.webhook_url) webhooks.set(trigger.id, { trigger, agent: businesses.agentOf(call) });
      return { body: { triggers: listed } };
    },
    'DELETE /api/agents/{agent}/triggers/{id}': (call) => {
      webhooks.delete(triggers.one(call).id);
      return triggers.remove(call);
    },
    'POST /practice/triggers/{id}': (call) => {
      const webhook = webhooks.get(call.ids.id ?? '');
      if (!webhook) throw new Refusal(404, 'Trigger not found');
      return fire(call, webhook.agent, webhook.trigger);
    },
  };
}

export function goalRoutes({ businesses, conversations, shared }: Ground): Routes {
  const kind = {
    what: 'Goal',
    listed: 'goals',
    fresh: (sent: Goal) => ({ progress: 0, status: 'active', ...sent }),
  };
  const ofBusiness = collection<Goal>(businesses, {
    ...kind,
    atStart: ofBakery(() => [
      {
        id: 'goal-regulars',
        title: 'Fifty more regular customers',
        objective: 'By the end of the quarter.',
        progress: 40,
        status: 'active',
      },
      {
        id: 'goal-costs',
        title: 'Lower the cost of supplies',
        objective: 'By 5%, with the same quality.',
        progress: 15,
        status: 'active',
      },
    ]),
  });
  const ofAgents = collection<Goal>(businesses, {
    ...kind,
    atStart: ofBakery((first) => [
      {
        id: 'goal-answers',
        ...first,
        title: 'Answer every customer within a day',
        objective: 'Both email and messages.',
        progress: 70,
        status: 'active',
      },
      {
        id: 'goal-prices',
        ...first,
        title: 'Update the price list',
        progress: 100,
        status: 'done',
      },
    ]),
  });
  shared(standingLists).goals = ofAgents.all;
  return {
    ...ofBusiness.routes('/api/agents/org-goals'),
    ...ofAgents.routes('/api/agents/{agent}/goals'),
    'POST /api/agents/{agent}/goals/{id}/run-now': (call) => {
      const { id, title = id, objective: instructions } = ofAgents.one(call);
      return { body: conversations.startWork(call, businesses.agentOf(call), { title, instructions }) };
    },
  };
}

const toolNames = {
  en: {
    tool_labels: { 'mail.send': 'Send an email', 'documents.write': 'Write a document' },
    generic_label: 'A tool',
  },
  he: { tool_labels: { 'mail.send': 'שליחת אימייל', 'documents.write': 'כתיבת מסמך' }, generic_label: 'כלי' },
};

export function skillRoutes({ businesses, conversations }: Ground): Routes {
  const blank = { inputs: [], recipe: [], usage_count: 0, visibility: 'private', granted_agent_ids: [] };
  const skills = collection<Skill>(businesses, {
    what: 'Skill',
    listed: 'skills',
    atStart: ofBakery((_manager, second) => [
      {
        ...blank,
        id: 'skill-offer',
        title: 'Write a quote',
        description: 'A quote based on your price list, sent to the customer.',
        instruction: 'Write a quote for the customer from the current price list and send it.',
        inputs: [
          { name: 'customer', description: 'Who the quote is for' },
          { name: 'items', description: 'What they asked for, and how many' },
        ],
        recipe: [{ tool: 'documents.write' }, { tool: 'mail.send' }],
        usage_count: 12,
        granted_agent_ids: [second.agent_id],
      },
      {
        ...blank,
        id: 'skill-thanks',
        title: 'Thank a customer',
        instruction: 'Write three warm sentences of thanks.',
      },
    ]),
    fresh: (sent) => ({ ...blank, ...sent }),
  });
  return {
    ...skills.routes('/api/agents/skills'),
    'GET /api/agents/skills': (call) => ({
      body: { skills: skills.all(call), ...toolNames[call.query.get('lang') === 'he' ? 'he' : 'en'] },
    }),
    'PUT /api/agents/skills/{id}/grants': (call) =>
      skills.change(call, { granted_agent_ids: sentIds(call, 'agent_ids') }),
    'POST /api/agents/skills/{id}/run': (call) => {
      const agent = businesses.agentOf(call, call.body.agent_id);
      const { id, title = id, instruction, usage_count = 0 } = skills.one(call);
      const inputs = Object.entries(Object(call.body.args)).map(([name, value]) => `${name}: ${value}`);
      const instructions = [instruction, ...inputs].join('\n').trim();
      skills.change(call, { usage_count: usage_count + 1 });
      return { body: conversations.startWork(call, agent, { title, instructions }) };
    },
  };
}

export function flowRoutes({ businesses, shared }: Ground): Routes {
  const numbered = (steps: Partial<FlowStep>[] = []) =>
    steps.map((step, idx) => ({ id: randomUUID(), status: 'pending', ...step, idx }));
  const step = (id: string, title: string, status = 'pending') => ({
    id,
    title,
    instructions: `${title}.`,
    status,
  });
  const flows = collection<Flow>(businesses, {
    what: 'Flow',
    listed: 'flows',
    atStart: ofBakery((first, second) => [
      {
        id: 'flow-welcome',
        ...first,
        title: 'Welcome a new customer',
        objective: 'Follow up with every first-time customer.',
        status: 'active',
        progress: 33,
        steps: numbered([
          step('step-greet', 'Send a greeting', 'done'),
          step('step-ask', 'Ask how the first order was'),
          step('step-offer', 'Offer the newsletter'),
        ]),
      },
      {
        id: 'flow-month',
        ...second,
        title: 'Close the month',
        status: 'active',
        progress: 0,
        steps: numbered([step('step-receipts', 'Gather the receipts')]),
      },
    ]),
    fresh: (sent) => ({ status: 'active', progress: 0, ...sent, steps: numbered(sent.steps) }),
  });
  shared(standingLists).flows = flows.all;

  const stepsOf = (call: Call) => flows.one(call).steps ?? [];
  const withSteps = (call: Call, steps: Partial<FlowStep>[]) =>
    flows.change(call, { steps: numbered(steps) });
  function stepWith(call: Call, id?: string) {
    const found = stepsOf(call).find((one) => one.id === id);
    if (!found) throw new Refusal(404, 'Step not found');
    return found;
  }

  return {
    ...flows.routes('/api/agents/flows'),
    ...flows.routes('/api/agents/{agent}/flows'),
    'POST /api/agents/flows/{id}/steps': (call) => withSteps(call, [...stepsOf(call), call.body]),
    'DELETE /api/agents/flows/{id}/steps/{step}': (call) => {
      const gone = stepWith(call, call.ids.step);
      return withSteps(
        call,
        stepsOf(call).filter((one) => one !== gone),
      );
    },
    'PUT /api/agents/flows/{id}/steps-order': (call) => {
      const named = sentIds(call, 'step_ids').map((id) => stepWith(call, id));
      return withSteps(call, [...new Set([...named, ...stepsOf(call)])]);
    },
  };
}
