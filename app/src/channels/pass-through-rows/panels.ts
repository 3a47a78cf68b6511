// Requests of the open business's panels: tasks, spending, triggers, goals, skills, flows and WhatsApp.
import { textOrJson } from '../../foundation/outside-values.ts';
import { currentLang } from '../../settings/main-words.ts';
import type { SentTo } from '../../shared/channels.ts';
import { route } from '../../shared/platform-path.ts';
import { DELETE, GET, POST, ASK, SET, PUT, type Rows } from '../pass-through.ts';

export const panelRows: Rows = {
  'tasks:list': (agent) => GET(route`/api/agents/${agent}/tasks?limit=60&exclude_internal=1`),
  'tasks:upcoming': () => GET(route`/api/agents/tasks/upcoming?limit=200`),
  'tasks:failed': () => GET(route`/api/agents/tasks/failed?limit=100`),
  'tasks:detail': (agent, task) => GET(route`/api/agents/${agent}/tasks/${task}`),
  'screens:list': () => GET(route`/api/agent-screens?limit=100`),

  'agents:spend-log': (period, hideHeartbeat) =>
    GET(
      route`/api/agents/spend-log?period=${period || '30d'}&hide_heartbeat=${hideHeartbeat ? 1 : 0}&order=time`,
    ),
  'agents:credits': () => GET(route`/api/agents/credits`),
  'budgets:get': () => GET(route`/api/agents/budgets`),
  'budgets:set': (...wanted) => PUT(route`/api/agents/budgets`, budget(...wanted)),

  'triggers:list': (agent) => GET(route`/api/agents/${agent}/triggers`),
  'triggers:create': (agent, trigger) =>
    POST(route`/api/agents/${agent}/triggers`, trigger, {
      listedAt: route`/api/agents/${agent}/triggers`,
    }),
  'triggers:delete': (agent, id) => DELETE(route`/api/agents/${agent}/triggers/${id}`),
  'triggers:run': (agent, id) => POST(route`/api/agents/${agent}/triggers/${id}/run-now`, {}),

  'goals:org-list': () => GET(route`/api/agents/org-goals?status=active`),
  'goals:org-create': (goal) =>
    POST(route`/api/agents/org-goals`, goal, { listedAt: route`/api/agents/org-goals` }),
  'goals:org-update': (id, changes) => PUT(route`/api/agents/org-goals/${id}`, changes),
  'goals:list': (agent) => GET(route`/api/agents/${agent}/goals`),
  'goals:create': (agent, goal) =>
    POST(route`/api/agents/${agent}/goals`, goal, { listedAt: route`/api/agents/${agent}/goals` }),
  'goals:update': (agent, id, changes) => PUT(route`/api/agents/${agent}/goals/${id}`, changes),
  'goals:delete': (agent, id) => DELETE(route`/api/agents/${agent}/goals/${id}`),
  'goals:run': (agent, id) => POST(route`/api/agents/${agent}/goals/${id}/run-now`, {}),

  'skills:list': () => GET(route`/api/agents/skills?lang=${currentLang()}`),
  'skills:create': (skill) => POST(route`/api/agents/skills`, skill, { listedAt: route`/api/agents/skills` }),
  'skills:update': (id, changes) => PUT(route`/api/agents/skills/${id}`, changes),
  'skills:delete': (id) => DELETE(route`/api/agents/skills/${id}`),
  'skills:grants': (id, agents) => PUT(route`/api/agents/skills/${id}/grants`, { agent_ids: agents ?? [] }),
  'skills:run': (id, agent, args) =>
    POST(route`/api/agents/skills/${id}/run`, { agent_id: agent, args: args ?? {} }),

  'flows:list': () => GET(route`/api/agents/flows`),
  'flows:create': (agent, flow) =>
    POST(route`/api/agents/${agent}/flows`, flow, { listedAt: route`/api/agents/flows` }),
  'flows:update': (id, changes) => PUT(route`/api/agents/flows/${id}`, changes),
  'flows:add-step': (id, step) => POST(route`/api/agents/flows/${id}/steps`, step),
  'flows:delete-step': (id, step) => DELETE(route`/api/agents/flows/${id}/steps/${step}`),
  'flows:reorder': (id, steps) => PUT(route`/api/agents/flows/${id}/steps-order`, { step_ids: steps ?? [] }),

  'wa:routed-map': () => GET(route`/api/agents/whatsapp-routed-map`),
  'wa:link-owner': (agent, conversation_id) =>
    SET(route`/api/agents/${agent}/whatsapp/link-owner`, conversation_id ? { conversation_id } : {}),
  'wa:verify-start': (phone) => ASK(route`/api/agents/whatsapp/verify/start`, { phone: textOrJson(phone) }),
  'wa:verify-check': (phone, code) =>
    SET(route`/api/agents/whatsapp/verify/check`, { phone: textOrJson(phone), code: textOrJson(code) }),
  'wa:verify-status': () => GET(route`/api/agents/whatsapp/verify/status`),
};

/** 0 credits mean no limit. Refuses what isn't a number: JSON turns it into `null`, which also means no limit. */
function budget(...[scope, id, monthlyCredits, warnPct]: SentTo<'budgets:set'>) {
  const credits = Math.round(Number(monthlyCredits ?? 0));
  const warnAt = Math.round(Number(warnPct ?? 0));
  const isKnown = (scope === 'agent' || scope === 'business') && /^[\w-]{1,80}$/.test(textOrJson(id));
  if (!isKnown || !Number.isFinite(credits + warnAt)) throw new Error('Invalid budget');
  return {
    scope,
    id,
    monthly_credits: credits > 0 ? credits : null,
    ...(textOrJson(warnPct) !== '' && { warn_pct: Math.min(99, Math.max(10, warnAt)) }),
  };
}
