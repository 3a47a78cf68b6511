// What each agent may look up and do for callers, and how that works in a conversation, with sample data.
import { randomUUID } from 'node:crypto';
import { answerIn, isNamed } from './flow-engine.ts';
import type { Run, TurnResult } from './records.ts';

interface Binding {
  app_id: string;
  entity: string;
  subject_field: string;
  filters: Record<string, string>;
}

interface Verifier {
  kind: string;
  endpoint: string;
  binding: Binding | null;
  lookup_field: string;
  email_field: string;
  session_minutes: number;
}

interface Source {
  id: string;
  name: string;
  description: string;
  kind: string;
  binding: Binding | null;
  endpoint: string;
  fields: string[];
  visibility?: string;
}

interface Action {
  id: string;
  name: string;
  description: string;
  kind: string;
  endpoint: string;
  requires_verification?: boolean;
  parameters: object[];
  max_daily_runs?: number;
  max_caller_daily_runs?: number;
  currency: string;
  max_amount_minor: number;
  customer_daily_minor: number;
  daily_minor: number;
}

export interface Configuration {
  enabled: boolean;
  verifier: Verifier | null;
  endpoints: { id: string; name: string; url: string }[];
  sources: Source[];
  actions: Action[];
}

interface Receipt {
  id: string;
  resource: string;
  status: string;
  simulated: boolean;
  currency?: string;
  amount_minor?: number;
  receipt?: { receipt_id: string };
}

export interface Service {
  version: number;
  configuration: Configuration;
  /** Ids of the `endpoints` for which the owner has entered an access token. The tokens themselves aren't stored. */
  configured_tokens: string[];
  actions: Receipt[];
}

export const newId = (kind: string) => `${kind}_${randomUUID().replaceAll('-', '').slice(0, 10)}`;

export const codeByEmail = (app_id: string): Verifier => ({
  ...{ kind: 'app_email', endpoint: '', lookup_field: 'email', email_field: 'email', session_minutes: 15 },
  binding: { app_id, entity: 'Customer', subject_field: 'customer_id', filters: {} },
});

export const action = (more: Partial<Action>): Action => ({
  ...{ id: newId('action'), name: '', description: '', kind: 'operation', endpoint: '' },
  ...{ requires_verification: true, parameters: [], max_daily_runs: 100, max_caller_daily_runs: 5 },
  ...{ currency: 'ILS', max_amount_minor: 1000, customer_daily_minor: 1000, daily_minor: 10_000 },
  ...more,
});

/** The code that callers get by email, to prove who they are. */
export const SAMPLE_CODE = '123456';

interface Talk {
  isVerified?: boolean;
  /** The caller's request, until their identity is proven and they have confirmed it. */
  wanted?: Source | Action;
}

/** Areas call `shared(openCapabilities)`, so that all of them use the same capabilities. */
export function openCapabilities() {
  const services = new Map<string, Service>();
  const talks = new WeakMap<Run, Talk>();

  function of(profile: string): Service {
    const nothing: Configuration = {
      enabled: false,
      verifier: null,
      endpoints: [],
      sources: [],
      actions: [],
    };
    const service =
      services.get(profile) ??
      (profile === 'voice-orders'
        ? readyService()
        : { version: 0, configuration: nothing, configured_tokens: [], actions: [] });
    services.set(profile, service);
    return service;
  }

  /** Answers a message with a capability. Undefined if none fits. */
  function serve(
    run: Run,
    message: string,
  ): Pick<TurnResult, 'speech' | 'service' | 'service_input'> | undefined {
    const { configuration, actions: receipts } = of(run.profile_id);
    const { enabled, sources, actions } = configuration;
    const isSimulated = run.mode === 'simulation';
    if (!enabled && !isSimulated) return undefined;
    const talk = talks.get(run) ?? {};
    talks.set(run, talk);
    const say = (english: string, hebrew: string) => (run.document.language === 'he' ? hebrew : english);
    const code = /\b\d{6}\b/.exec(message)?.[0];
    const isNew = !talk.wanted;
    talk.wanted ??= [...actions, ...sources].find(({ name }) => isNamed(message, name));
    const { wanted } = talk;
    if (!wanted) return undefined;

    const isAction = 'parameters' in wanted;
    const isOpen = isAction ? wanted.requires_verification === false : wanted.visibility === 'public';
    const service_input = { [isAction ? 'action_id' : 'source_id']: wanted.id, query: message };
    if (!isOpen && !talk.isVerified) {
      if (code === SAMPLE_CODE) talk.isVerified = true;
      else if (!isNew && !code) return void (talk.wanted = undefined);
      else
        return {
          speech: code
            ? say('That code isn’t right. Please try again.', 'הקוד לא נכון. אפשר לנסות שוב.')
            : say('What’s the six-digit code in your email?', 'מה הקוד בן שש הספרות שבאימייל שלך?'),
          service: { status: code ? 'verification_failed' : 'challenge_requested' },
          service_input,
        };
    }
    if (!isAction) {
      talk.wanted = undefined;
      const record = Object.fromEntries(wanted.fields.map((field) => [field, say('sample', 'דוגמה')]));
      const told = Object.entries(record).map(([field, value]) => `${field}: ${value}`);
      return {
        speech: say(`Here’s what I found. ${told.join(', ')}.`, `זה מה שמצאתי. ${told.join(', ')}.`),
        service: { status: 'read', source: wanted.name, records: [record] },
        service_input,
      };
    }
    const answer = answerIn(message);
    if (isNew || code || !answer)
      return {
        speech: say(`${wanted.name}. Shall I go ahead?`, `${wanted.name}. להמשיך?`),
        service: { status: 'confirmation_required', action: wanted.name },
        service_input,
      };
    talk.wanted = undefined;
    if (answer === 'no')
      return {
        speech: say('All right, I’ll leave it.', 'בסדר, לא אמשיך.'),
        ...{ service: { status: 'cancelled' }, service_input },
      };
    const id = `receipt-${randomUUID().slice(0, 8)}`;
    const money = { currency: wanted.currency, amount_minor: wanted.max_amount_minor };
    const receipt: Receipt = {
      ...{ id, resource: wanted.id, status: 'completed', simulated: isSimulated },
      ...(wanted.kind !== 'operation' && money),
      receipt: { receipt_id: id.replace('receipt-', 'R-') },
    };
    receipts.unshift(receipt);
    return {
      speech: say('That’s done.', 'בוצע.'),
      service: { status: 'completed', receipt: receipt.receipt, simulated: isSimulated },
      service_input,
    };
  }

  return { of, serve };
}

/** What the agent "Order line" may do for callers, and the credits and refunds that they have asked for so far. */
function readyService(): Service {
  const shop = {
    id: 'api_0a41c7d2e9',
    name: 'Cash register',
    url: 'https://register.olivestreet.example/voice-service',
  };
  const [credit, refund] = ['action_5b0e92c41f', 'action_c83d1a67e0'];
  const money = (at: number, resource: string, status: string, amount_minor: number, simulated = false) => ({
    ...{ id: `receipt-${at}`, resource, status, simulated, currency: 'ILS', amount_minor },
    ...(status === 'completed' && { receipt: { receipt_id: `R-${2040 + at}` } }),
  });
  return {
    version: 4,
    configuration: {
      enabled: true,
      verifier: codeByEmail('app-orders'),
      endpoints: [shop],
      sources: [
        {
          ...{ id: 'source_71f0b3ae25', name: 'Order status', kind: 'app_entity', endpoint: '' },
          description: 'When a caller asks about an order.',
          binding: { app_id: 'app-orders', entity: 'Order', subject_field: 'customer', filters: {} },
          ...{ fields: ['bread', 'pickup'], visibility: 'customer' },
        },
      ],
      actions: [
        action({
          ...{ id: credit, name: 'Credit for the next order', kind: 'credit', endpoint: shop.id },
          ...{ description: 'When something was missing from an order.', max_amount_minor: 2000 },
          ...{ customer_daily_minor: 2000, daily_minor: 20_000 },
        }),
        action({
          ...{ id: refund, name: 'Refund an order', kind: 'refund', endpoint: shop.id },
          ...{ description: 'Only for orders of the last two days.', max_amount_minor: 10_000 },
          ...{ customer_daily_minor: 10_000, daily_minor: 50_000 },
        }),
      ],
    },
    configured_tokens: [shop.id],
    actions: [
      money(1, credit, 'completed', 1250),
      money(2, refund, 'unknown', 4800),
      money(3, credit, 'pending', 900),
      money(4, refund, 'declined', 9900),
      money(5, credit, 'completed', 1000, true),
    ],
  };
}
