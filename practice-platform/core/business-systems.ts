// Systems that agents built for a business, each with parts such as a web page, posts and a phone agent. Also the
// customers they found, and the owner's number, from which customers are called.
import { randomUUID } from 'node:crypto';
import { HOUR_MS } from '../../app/src/shared/durations.ts';
import type { Ground } from '../ground.ts';
import { asText, Refusal, timeAt, timeIn, type Call, type Routes } from '../server/routes.ts';

interface Customer {
  id: string;
  name: string;
  phone: string;
  email: string;
  stage: string;
  at: number;
  note?: string;
  calledAt?: number;
  test?: boolean;
}

const READY = 'system-spring';
const CODE = '4829';
/** The kind of thing that a piece of work makes, judged by its title. */
const KINDS: [RegExp, string][] = [
  [/phone/i, 'phone'],
  [/page/i, 'site'],
  [/post/i, 'social'],
];
/** After this time, the owner counts as having typed the code that confirms their number. A test can do it earlier. */
const KEYED_IN_MS = 9000;

const customersAtStart = (): Customer[] => [
  customer('Daniel Katz', '+972521112233', 'new', 2),
  { ...customer('Ruth Amar', '+972542223344', 'contacted', 26), note: 'Asked for a cake without nuts.' },
  customer('Michal Stern', '+972503334455', 'interested', 30),
  customer('Yossi Peretz', '+972524445566', 'won', 50),
  customer('Galit Mor', '+972535556677', 'lost', 70),
  { ...customer('Trial', '', 'new', 60), test: true },
];

function customer(name: string, phone: string, stage: string, hoursAgo: number): Customer {
  const email = `${name.split(' ')[0]!.toLowerCase()}@mail.example`;
  return { id: randomUUID(), name, phone, email, stage, at: Date.now() - hoursAgo * HOUR_MS };
}

export function businessSystems({
  server,
  accounts,
  businesses,
  conversations,
  conversationStore: store,
}: Ground) {
  const { accountOf } = accounts;
  let customers = customersAtStart();
  let attempt: { number: string; at: number; state: string } | undefined;
  let mayCall = false;

  const numberNow = () => {
    if (attempt?.state === 'calling' && Date.now() - attempt.at > KEYED_IN_MS) attempt.state = 'verified';
    return attempt;
  };
  const isProven = () => numberNow()?.state === 'verified';

  function refuse(code: string): never {
    throw new Refusal(409, { code, message: `Refused: ${code}` });
  }

  /** The messages and calls to a customer. Their states follow from the time that has passed. */
  function stepsOf({ at, calledAt, stage }: Customer) {
    const age = Date.now() - at;
    const call = calledAt && Date.now() - calledAt;
    const state = age < 4000 ? 'queued' : 'sent';
    return [
      { kind: 'whatsapp', state, replied: stage !== 'new' && age > HOUR_MS },
      { kind: 'mail', state },
      ...(call
        ? [
            {
              kind: 'call',
              state: call < 3000 ? 'ringing' : call < 6000 ? 'talking' : 'done',
              success: call >= 6000,
              label: 'Call',
              summary: call >= 6000 ? 'Will pick up a lemon cake on Friday.' : '',
            },
          ]
        : []),
    ];
  }

  const posts = [1, 2, 3].map((at) => ({
    image_url: `/api/uploads/core/post-${at}.png`,
    caption: ['Lemon cake is back.', 'Rhubarb season!', 'Order by Thursday, pick up on Friday.'][at - 1],
    platform: 'instagram',
  }));
  const page = `${server.address}/practice/core/spring-cakes`;
  const audience = {
    title: 'Who buys spring cakes',
    lead: 'Families within ten minutes’ walk who plan a weekend meal.',
    sections: [
      { heading: 'What they want', items: [{ title: 'No waiting', text: 'They order ahead and pick up.' }] },
      { heading: 'Where to find them', items: [{ title: 'Instagram', text: 'Mostly on Thursday evening.' }] },
    ],
  };

  const phoneAgent = () => ({
    state: isProven() ? 'ready' : 'needs_number',
    may_call: mayCall,
    agent_name: 'Omar',
    answers: isProven(),
    number: attempt?.number ?? '',
    calls: customers.filter(({ calledAt }) => calledAt).length,
    calls_from: attempt?.number ?? '',
    greeting: 'Hello, this is Omar from Olive Street Bakery.',
  });

  const readySystem = () => ({
    id: READY,
    name: 'Spring cakes',
    created_at: timeIn(-72),
    parts: ['site', 'social', 'mail', 'phone'].map((kind) => ({ kind, status: 'completed', title: kind })),
    customers: customers.map((one) => ({ ...one, at: timeAt(one.at), steps: stepsOf(one) })),
    posts,
    site: { url: page, entity: 'customers' },
    mail: { subject: 'Welcome {{first_name}}!', later: [{ subject: 'Your cake is waiting' }], sent: 12 },
    whatsapp: { agent_id: 'agent-noa', state: 'ready', number: '+972521234567', sent: 9 },
    phone: phoneAgent(),
    audience,
  });

  /**
   * The systems being built. Each began with the owner's request to the agent manager; `id` is the run that answers it,
   * and `handed` the work that other agents got in that run.
   */
  function systemsBeingBuilt(call: Call) {
    const manager = businesses.agentsOf(call).find(({ isManager }) => isManager);
    return store.of(manager?.id ?? '').flatMap((conversation) => {
      const run = conversations.runIn(conversation);
      const handed = store.all().filter(({ handed_on_in }) => run && handed_on_in === run);
      if (!handed.length || !/\bsystem\b/i.test(conversation.title)) return [];
      return { id: run!, name: 'Cake orders', created_at: conversation.created_at, handed };
    });
  }

  function systemInTheMaking({ handed, ...system }: ReturnType<typeof systemsBeingBuilt>[number]) {
    const parts = handed.map((one) => {
      const [, kind = 'video'] = KINDS.find(([named]) => named.test(one.title)) ?? [];
      const { live_state } = conversations.summary(one);
      const status = { done: 'completed', failed: 'failed' }[live_state as string] ?? 'running';
      return { kind, status, delegation_id: `delegation-${one.id}`, title: one.title };
    });
    const isDone = (kind: string) => parts.some((part) => part.kind === kind && part.status === 'completed');
    return {
      ...system,
      parts,
      customers: [],
      posts: isDone('social') ? posts : [],
      site: isDone('site') ? { url: page, entity: 'customers' } : {},
      ...(isDone('phone') && { phone: phoneAgent() }),
    };
  }

  function systemOf(call: Call) {
    if (call.ids.system === READY) return readySystem();
    const built = systemsBeingBuilt(call).find(({ id }) => id === call.ids.system);
    if (!built) throw new Refusal(404, 'System not found');
    return systemInTheMaking(built);
  }

  const routes: Routes = {
    'GET /api/agents/business-systems': (call) => {
      const hasReady = businesses.openBusiness(call).id === 'business-bakery';
      const built = systemsBeingBuilt(call).map(({ id, name }) => ({ id, name }));
      return { body: { systems: [...built, ...(hasReady ? [{ id: READY, name: 'Spring cakes' }] : [])] } };
    },
    'GET /api/agents/business-systems/{system}': (call) => {
      accountOf(call);
      return { body: systemOf(call) };
    },
    'PUT /api/agents/business-systems/{system}/customers/{customer}': (call) => {
      accountOf(call);
      const found = customers.find(({ id }) => id === call.ids.customer);
      if (!found) throw new Refusal(404, 'Customer not found');
      found.stage = asText(call.body.stage);
      return {};
    },
    'POST /api/agents/business-systems/{system}/call-me': (call) => {
      accountOf(call);
      if (!isProven()) refuse('needs_number');
      return {};
    },
    'POST /api/agents/business-systems/{system}/confirm-calls': (call) => {
      accountOf(call);
      if (!asText(call.body.text)) throw new Refusal(422, 'The consent needs its words');
      mayCall = true;
      return {};
    },
    'POST /api/agents/business-systems/{system}/call': (call) => {
      accountOf(call);
      if (!isProven()) refuse('needs_number');
      if (!mayCall) refuse('confirm_calls');
      const found = customers.find(({ id }) => id === call.body.customer_id);
      if (found) found.calledAt = Date.now();
      return { body: { state: 'now' } };
    },
    'POST /api/agents/business-number': (call) => {
      accountOf(call);
      const digits = asText(call.body.phone).replace(/\D/g, '');
      if (digits.length < 8) refuse('phone_not_readable');
      const number =
        call.body.country === 'IL' || digits.startsWith('0')
          ? `+972${digits.replace(/^(972|0)/, '')}`
          : `+${digits}`;
      attempt = { number, at: Date.now(), state: 'calling' };
      return { body: { state: 'calling', number, code: CODE } };
    },
    'GET /api/agents/business-number': (call) => {
      accountOf(call);
      const { state = '', number = '' } = numberNow() ?? {};
      return { body: { state, number } };
    },
    'POST /practice/core/{page}/customers': ({ body }) => {
      const name = asText(body.name) || 'Somebody';
      const arrived = { phone: asText(body.phone), email: asText(body.email), stage: 'new', at: Date.now() };
      customers = [{ id: randomUUID(), name, ...arrived }, ...customers];
      return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: '<h1>Thank you!</h1>' };
    },
  };

  return {
    routes,
    controls: {
      /** The owner enters the code that verifies their phone number, during the platform's call. */
      keyIn: () => void (attempt && (attempt.state = 'verified')),
    },
  };
}
