// Moves each contact through the steps of a launched journey, such as messages and waits. Days take seconds here, and
// customers answer by script.
import { asText } from '../../server/routes.ts';
import { reaches } from '../contact-queries.ts';
import { addEvent, SECOND, type Audience, type Contact } from '../records.ts';
import type { Condition, Connection, Journey, Run, Step } from './records.ts';

const STEP = 1.5 * SECOND;
const WAIT = 3 * SECOND;
/** A run ends after this many steps, since a journey may lead in a circle. */
const MOST_STEPS = 60;
const OPTED_OUT = 'This contact opted out of these messages.';
const REPLIES = ['yes', 'כן', 'Tell me more', 'no', ''];

/** Advances every run to the current time. */
export function walk(audience: Audience) {
  for (const run of audience.journeyRuns) {
    const journey = audience.workflows.find(({ id }) => id === run.journey);
    while (journey && run.status === 'active' && run.wakes <= Date.now()) advance(audience, journey, run);
  }
}

function advance(audience: Audience, journey: Journey, run: Run) {
  const { nodes, edges } = journey.graph;
  const step = nodes.find(({ id }) => id === run.node);
  const contact = audience.contacts.get(run.contact);
  const end = (status: Run['status'], error = '') => {
    Object.assign(run, { status, error, updated: run.wakes });
    if (step) countersOf(journey, step.id)[status === 'completed' ? 'completed' : 'dropoff']++;
  };
  if (!step || !contact) return end('stopped');
  if (++run.steps > MOST_STEPS) return end('stopped', 'This contact went in a circle too often.');

  const fault = act(audience, journey, step, contact, run);
  if (fault) return end('failed', fault);
  const isLast =
    step.type === 'end' ||
    step.type === 'agent_handoff' ||
    (step.type === 'goal' && step.data.exit !== false);
  const ways = edges.filter(({ source }) => source === step.id);
  const way = isLast ? undefined : choose(ways, contact, run);
  if (!way) return end(isLast || !ways.length ? 'completed' : 'stopped');

  countersOf(journey, step.id).completed++;
  (journey.counters.edges[way.id] ??= { passed: 0 }).passed++;
  enter(journey, run, way.target, run.wakes);
}

export function enter(journey: Journey, run: Run, node: string, at: number) {
  const { type } = journey.graph.nodes.find(({ id }) => id === node) ?? {};
  const waits = ['wait_reply', 'wait_event', 'delay', 'wait_until', 'business_hours'].includes(type ?? '');
  Object.assign(run, { node, wakes: at + (waits ? WAIT + run.like * 700 : STEP) });
  countersOf(journey, node).entered++;
}

const countersOf = ({ counters }: Journey, id: string) =>
  (counters.nodes[id] ??= { entered: 0, completed: 0, dropoff: 0 });

/** Carries out a step. Returns an error; empty if there is none. */
function act(audience: Audience, journey: Journey, { type, data }: Step, contact: Contact, run: Run): string {
  const text = (key: string) => asText(data[key]);
  switch (type) {
    case 'whatsapp_template':
    case 'whatsapp_message':
    case 'sms':
      if (!contact.phone) return 'This contact has no phone number.';
      if (!reaches(contact, type)) return OPTED_OUT;
      run.event = 'delivered';
      addEvent(audience, contact.id, {
        ...{
          kind: 'sent',
          at: run.wakes,
          status: 'sent',
          title: journey.name,
          body: text('body') || text('template_name'),
        },
        ...{ channel: type === 'sms' ? 'sms' : 'whatsapp_template', message: `${run.id}-${run.steps}` },
      });
      return '';
    case 'email':
      if (!contact.email) return 'This contact has no email address.';
      if (!reaches(contact, type)) return OPTED_OUT;
      run.event = 'delivered';
      return '';
    case 'wait_reply':
      run.reply = REPLIES[run.like % REPLIES.length]!;
      run.event = run.reply ? undefined : 'timeout';
      return '';
    case 'wait_event':
      run.event = run.like % 4 ? 'delivered' : 'timeout';
      return '';
    case 'social_follow':
      run.event = run.like % 2 ? 'following' : 'not_following';
      return '';
    case 'contact_detail':
      run.event = run.like % 3 ? 'valid' : 'invalid';
      return '';
    case 'tag': {
      const others = contact.tags.filter((tag) => tag !== text('tag'));
      contact.tags = data.operation === 'remove' ? others : [...others, text('tag')];
      return '';
    }
    case 'set_field':
      contact.fields[text('field')] = data.from_reply ? (run.reply ?? '') : text('value');
      return '';
    case 'score':
      contact.fields[text('field')] = Number(contact.fields[text('field')] ?? 0) + Number(data.amount);
      return '';
    case 'membership': {
      const members = audience.lists.find(({ id }) => id === data.list_id)?.members;
      if (data.operation === 'remove') members?.delete(contact.id);
      else members?.add(contact.id);
      return '';
    }
    default:
      return '';
  }
}

/** Chooses the way on from a step: the first whose condition is met, else "Otherwise". A split chooses by weight. */
function choose(ways: Connection[], contact: Contact, run: Run): Connection | undefined {
  const total = ways.reduce((sum, { condition }) => sum + (condition.weight ?? 0), 0);
  if (total) {
    let place = (run.like * 7) % total;
    return ways.find(({ condition }) => (place -= condition.weight ?? 0) < 0);
  }
  return (
    (ways.find(({ condition: { type } }) => type && type !== 'default') &&
      ways.find(
        ({ condition }) => condition.type && condition.type !== 'default' && holds(condition, contact, run),
      )) ||
    ways.find(({ condition: { type } }) => !type || type === 'default')
  );
}

function holds(condition: Condition, contact: Contact, run: Run): boolean {
  const { type, value = '', values = [], rules = [], operator } = condition;
  const reply = (run.reply ?? '').toLowerCase();
  const has = (text: string) => !!text && reply.includes(text.toLowerCase());
  switch (type) {
    case 'all':
      return rules.every((rule) => holds(rule, contact, run));
    case 'any_of':
      return rules.some((rule) => holds(rule, contact, run));
    case 'exact':
    case 'button':
      return !!reply && reply === (value || condition.button_id || '').toLowerCase();
    case 'contains':
      return has(value || condition.text || '');
    case 'contains_any':
      return values.some(has);
    case 'event':
      return run.event === value;
    case 'tag':
      return contact.tags.includes(value) === (operator !== 'not_has');
    case 'field': {
      const [, own] = /^fields\.(.+)$/.exec(condition.field ?? '') ?? [];
      const found = own
        ? contact.fields[own]
        : (contact as unknown as Record<string, string>)[condition.field ?? ''];
      const given = asText(String(found ?? ''));
      if (operator === 'exists' || operator === 'not_exists') return !!given === (operator === 'exists');
      if (operator === 'contains') return given.includes(value);
      if (operator === 'gt') return Number(given) > Number(value);
      if (operator === 'lt') return Number(given) < Number(value);
      return (given === value) === (operator !== 'not_equals');
    }
    default:
      return type === 'default' || !type;
  }
}
