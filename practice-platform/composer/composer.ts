// What the app's message box offers: models, suggestions, things to mention, and what an agent can do.
import { setTimeout as pause } from 'node:timers/promises';
import type { ModelChoice } from '../../app/src/shared/records/agent.ts';
import type { Accounts } from '../accounts/accounts.ts';
import type { Brains } from '../brain/brains.ts';
import type { Agent, Businesses } from '../businesses/businesses.ts';
import type { Connections } from '../connections/connections.ts';
import { asText, type Call, type Routes } from '../server/routes.ts';

const models = [
  { model: 'practice-balanced', name: 'Balanced', note: 'For everyday work', provider: 'practice' },
  { model: 'practice-quick', name: 'Quick', note: 'Short answers, fewer credits', provider: 'practice' },
  { model: 'practice-thorough', name: 'Thorough', note: 'For hard questions', provider: 'practice' },
];
const sentences = ['How did the week go?', 'How many orders are still open?', 'Write a quote for Eva Stern.'];
const abilities = {
  en: [
    { label: 'Summarize the week', prompt: 'How did the week go?', icon: 'list' },
    { label: 'Write a quote', prompt: 'Write a quote for ', icon: 'file' },
  ],
  he: [
    { label: 'סיכום השבוע', prompt: 'איך עבר השבוע?', icon: 'list' },
    { label: 'כתיבת הצעת מחיר', prompt: 'נא לכתוב הצעת מחיר עבור ', icon: 'file' },
  ],
};

const continuations = (typed: string) =>
  sentences.filter((one) => one.toLowerCase().startsWith(typed)).map((one) => one.slice(typed.length));

/** Suggests a next message only after a question. */
function nextMessages(recent: unknown) {
  const last = Array.isArray(recent) ? asText(recent.at(-1)?.content) : '';
  return last.trim().endsWith('?') ? ['Yes, please.'] : [];
}

export function composerRoutes(
  { openBusiness, agentsOf, agentOf }: Businesses,
  { instancesOf }: Connections,
  { accountOf }: Accounts,
  { brainOf }: Brains,
): Routes {
  const chosen = new Map<Agent, { model?: unknown; depth?: ModelChoice['depth'] }>();

  function modelChoice(agent: Agent): ModelChoice {
    const { model, depth = 'normal' } = chosen.get(agent) ?? {};
    const own = models.find((one) => one.model === model);
    return { current: { ...(own ?? models[0]), source: own ? 'owner_choice' : 'default' }, models, depth };
  }

  const inBusiness = (answer: (call: Call) => object) => (call: Call) => {
    openBusiness(call);
    return { body: answer(call) };
  };

  return {
    'GET /api/agents/{agent}/model-choice': (call) => ({ body: modelChoice(agentOf(call)) }),
    'PUT /api/agents/{agent}/model-choice': (call) => {
      const agent = agentOf(call);
      chosen.set(agent, { ...chosen.get(agent), ...call.body });
      return { body: modelChoice(agent) };
    },
    // A text with "slow" in it gets its suggestions later than the app waits.
    'POST /api/desktop/composer-suggest': async (call) => {
      openBusiness(call);
      const typed = asText(call.body.text).toLowerCase();
      if (typed.includes('slow')) await pause(9000, undefined, { signal: call.gone });
      return { body: { suggestions: typed ? continuations(typed) : nextMessages(call.body.recent) } };
    },

    'GET /api/agents/{agent}/notebooks': inBusiness((call) => {
      const app_id = `user_brain:${accountOf(call).id}`;
      return { available: brainOf(app_id).notebooks.map(({ id, title }) => ({ id, title, app_id })) };
    }),
    'GET /api/agents/{agent}/common-actions': inBusiness(({ query }) => ({
      items: abilities[query.get('lang') === 'he' ? 'he' : 'en'],
    })),
    'GET /api/agents/connections-overview': (call) => ({
      body: { agents: agentsOf(call).map(({ id }) => ({ id, connections: instancesOf(call) })) },
    }),
  };
}
