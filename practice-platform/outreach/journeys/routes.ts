// The routes for journeys, which are series of messages and other steps for customers: the library, drafting, checking,
// launching, and each contact's run.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeAt, type Call, type Reply, type Routes } from '../../server/routes.ts';
import { contains, contactRow, reaches, sorted } from '../contact-queries.ts';
import { found } from '../contact-store.ts';
import type { Audience } from '../records.ts';
import { enter, walk } from './engine.ts';
import { newJourney, type Graph, type Journey, type Run } from './records.ts';

type Answer = (audience: Audience, call: Call) => unknown;
type Handler = (call: Call) => Promise<Reply>;

interface Given {
  /** Makes a route that answers from the contacts and journeys of the caller's account. */
  read(answer: Answer): Handler;
  /** Like `read`, but also logs the attempt. */
  write(operation: string, change: Answer): Handler;
}

const BASE = '/api/audience';
const MOST_RUNS = 200;
/** Milliseconds between contacts that enter a journey, so that there is something to follow. */
const APART = 500;

export function journeyRoutes({ read, write }: Given): Routes {
  return {
    [`GET ${BASE}/workflows`]: read((audience, { query }) => {
      walk(audience);
      const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit')) || 1000];
      const search = (query.get('search') ?? '').toLowerCase();
      const rows = audience.workflows
        .filter(({ name }) => name.toLowerCase().includes(search))
        .map((one) => ({ ...one, updated_at: timeAt(one.updated) }));
      const all = query.get('sort') ? sorted(rows, query.get('sort')!, query.get('direction') ?? '') : rows;
      return {
        workflows: all.slice(offset, offset + limit).map(answerOf),
        has_more: all.length > offset + limit,
      };
    }),
    [`POST ${BASE}/workflows`]: write('workflows.create', (audience, { body }) =>
      add(audience, asText(body.name), graphIn(body)),
    ),
    [`POST ${BASE}/workflows/draft`]: write('workflows.draft', (audience, { body }) =>
      add(audience, asText(body.name), drafted(asText(body.prompt), body.language === 'he')),
    ),
    [`POST ${BASE}/workflows/validate`]: read((_, { body }) => check(graphIn(body))),
    [`PUT ${BASE}/workflows/{journey}`]: write('workflows.save', (audience, { ids, body }) => {
      const journey = found(audience.workflows, ids.journey);
      if (!asText(body.name).trim()) throw new Refusal(422, 'A name is required');
      const graph = graphIn(body);
      // the owner has approved the former steps, not the new ones
      if (JSON.stringify(graph) !== JSON.stringify(journey.graph)) journey.status = 'draft';
      Object.assign(journey, {
        ...{ name: asText(body.name), description: asText(body.description), graph },
        ...{ settings: Object(body.settings), updated: Date.now() },
      });
    }),
    [`POST ${BASE}/workflows/{journey}/approve`]: write('workflows.approve', (audience, { ids }) => {
      const journey = found(audience.workflows, ids.journey);
      const { errors } = check(journey.graph);
      if (errors[0]) throw new Refusal(422, errors[0].split(' / ').at(-1)!);
      if (journey.status === 'draft') journey.status = 'approved';
      journey.updated = Date.now();
      return { workflow: answerOf(journey) };
    }),
    [`POST ${BASE}/workflows/{journey}/launch`]: write('workflows.launch', (audience, { ids, body }) => {
      const journey = found(audience.workflows, ids.journey);
      const list = audience.lists.find(({ id }) => id === body.list_id);
      const isWhatsApp = channelOf(journey.graph) === 'whatsapp_template';
      if (journey.status === 'draft') throw new Refusal(409, 'Approve this workflow first');
      if (!list?.members.size) throw new Refusal(422, 'This list has no contacts');
      if (isWhatsApp && !asText(body.sender_phone_number_id)) throw new Refusal(422, 'Choose a sender');
      [...list.members]
        .filter((id) => {
          const contact = audience.contacts.get(id);
          return contact && reaches(contact, channelOf(journey.graph));
        })
        .forEach((contact, at) => startRun(audience, journey, contact, at * APART));
      journey.status = 'active';
      journey.updated = Date.now();
      return { workflow: answerOf(journey) };
    }),
    [`GET ${BASE}/workflows/{journey}/runs`]: read((audience, { ids }) => {
      const { id } = found(audience.workflows, ids.journey);
      walk(audience);
      return {
        runs: audience.journeyRuns
          .filter(({ journey }) => journey === id)
          .slice(-MOST_RUNS)
          .map((run) => runRow(audience, run)),
      };
    }),
    [`POST ${BASE}/data/runs/{run}`]: write('workflows.run', (audience, { ids, body }) => {
      walk(audience);
      const run = found(audience.journeyRuns, ids.run);
      const isOver = run.status !== 'active' && run.status !== 'paused';
      if (isOver || (body.action === 'stop' ? false : timeAt(run.updated) !== body.expected_updated_at))
        throw new Refusal(409, 'This run has moved on. Look at it again first.');
      run.status = body.action === 'pause' ? 'paused' : body.action === 'resume' ? 'active' : 'stopped';
      run.updated = run.wakes = Date.now();
    }),
    [`POST ${BASE}/data/reply-agents`]: write('agents.create', (audience, { body }) => {
      const name = asText(body.name).trim();
      if (!name || !asText(body.purpose).trim()) throw new Refusal(422, 'A name and a purpose are required');
      const agent = { id: `reply-agent-${randomUUID()}`, name };
      audience.replyAgents.push(agent);
      return { agent };
    }),
    [`POST ${BASE}/contacts/query`]: read((audience, { body }) => {
      const { search = '', email } = Object(body.filters) as Record<string, string>;
      return {
        contacts: [...audience.contacts.values()]
          .filter(
            (one) =>
              contains(one, search) && (!email || one.email.toLowerCase() === email.trim().toLowerCase()),
          )
          .slice(0, Number(body.limit) || 20)
          .map((one) => contactRow(audience, one)),
      };
    }),
  };
}

/** Starts a journey for one contact, `later` milliseconds from now. */
export function startRun(audience: Audience, journey: Journey, contact: string, later = 0) {
  const { nodes, edges } = journey.graph;
  const entry =
    nodes.find(({ type }) => type === 'whatsapp_template') ??
    nodes.find(({ id }) => !edges.some(({ target }) => target === id)) ??
    nodes[0];
  if (!entry) return;
  const now = Date.now() + later;
  const run: Run = {
    ...{ id: `run-${randomUUID()}`, journey: journey.id, contact, like: audience.journeyRuns.length % 5 },
    ...{ status: 'active', node: '', wakes: now, steps: 0, error: '', updated: now, created: now },
  };
  audience.journeyRuns.push(run);
  enter(journey, run, entry.id, now);
}

const channelOf = ({ nodes }: Graph) =>
  nodes.find(({ type }) => ['whatsapp_template', 'email', 'sms'].includes(type))?.type ?? 'whatsapp_template';

function answerOf({ updated, graph, counters, ...journey }: Journey) {
  const channel = channelOf(graph);
  const entry = graph.nodes.find(({ type }) => type === channel);
  return {
    ...journey,
    graph: { ...graph, analytics: counters },
    entry_channel: channel,
    entry_message_id: entry?.id ?? '',
    entry_app_id: asText(entry?.data?.app_id),
    updated_at: timeAt(updated),
  };
}

function runRow(audience: Audience, run: Run) {
  const { full_name = '', phone = '' } = audience.contacts.get(run.contact) ?? {};
  return {
    ...{ id: run.id, status: run.status, contact_full_name: full_name, contact_phone: phone },
    ...{ current_node_id: run.node, last_error: run.error },
    wake_at: run.status === 'active' ? timeAt(run.wakes) : '',
    updated_at: timeAt(run.updated),
    created_at: timeAt(run.created),
  };
}

function add(audience: Audience, name: string, graph: Graph) {
  const journey = newJourney(`flow-${randomUUID()}`, name.trim() || 'New workflow', 'draft', graph);
  audience.workflows.unshift(journey);
  return { workflow: answerOf(journey) };
}

function graphIn({ graph }: Record<string, unknown>): Graph {
  const { nodes, edges } = Object(graph) as Partial<Graph>;
  if (!Array.isArray(nodes) || !Array.isArray(edges)) throw new Refusal(422, 'A graph is required');
  return { nodes, edges };
}

function check({ nodes, edges }: Graph) {
  const [errors, warnings]: [string[], string[]] = [[], []];
  for (const { id, type, label, data = {} } of nodes) {
    const ways = edges.filter(({ source }) => source === id);
    if (type === 'split' && ways.length < 2)
      errors.push(`${label}: נדרשים לפחות שני ענפים / ${label}: a split needs at least two branches`);
    if (type === 'subflow' && !data.workflow_id)
      errors.push(`${label}: לא נבחר תהליך / ${label}: no workflow is chosen`);
    if (type === 'email' && !asText(data.subject))
      errors.push(`${label}: חסר נושא / ${label}: the subject is missing`);
    if (
      type === 'wait_reply' &&
      !ways.some(({ condition }) => condition?.value === 'timeout') &&
      data.timeout_minutes
    )
      warnings.push(`${label}: אין ענף לתום ההמתנה / ${label}: no branch for the end of the wait`);
  }
  return { errors, warnings };
}

/** Replaces an AI model: always drafts the same three steps, adapted to the request. */
function drafted(prompt: string, isHebrew: boolean): Graph {
  const step = (id: string, type: string, label: string, x: number, y = 220, data = {}) => ({
    ...{ id, type, label, position: { x, y }, data },
  });
  const edge = (source: string, target: string, condition = {}) => ({
    ...{ id: `${source}-${target}`, source, target, label: '', condition },
  });
  const [hello, wait, yes, thanks, remind] = isHebrew
    ? ['פתיחה', 'המתנה לתשובה', 'מעוניינים?', 'תודה', 'תזכורת']
    : ['Opening', 'Wait for reply', 'Interested?', 'Thank you', 'Reminder'];
  return {
    nodes: [
      step('hello', 'whatsapp_template', hello!, 120, 220, {
        ...{ template_name: 'weekly_news', template_language: 'en', template_params: ['{{first_name}}'] },
      }),
      step('wait', 'wait_reply', wait!, 500, 220, { timeout_minutes: 1440 }),
      step('interested', 'condition', yes!, 880),
      step('thanks', 'whatsapp_message', thanks!, 1240, 100, { body: prompt, buttons: [] }),
      step('remind', 'whatsapp_message', remind!, 1240, 400, { body: prompt.slice(0, 80), buttons: [] }),
      step('end', 'end', isHebrew ? 'סיום' : 'End', 1600, 220),
    ],
    edges: [
      ...[edge('hello', 'wait'), edge('wait', 'interested')],
      edge('interested', 'thanks', { type: 'contains_any', values: ['yes', 'כן', 'more'] }),
      edge('interested', 'remind', { type: 'default' }),
      ...[edge('thanks', 'end'), edge('remind', 'end')],
    ],
  };
}
