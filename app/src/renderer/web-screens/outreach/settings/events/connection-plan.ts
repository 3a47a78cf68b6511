// Makes a connection's plan from its form: what happens with each event that another system sends.
import { asList, asRecord, texts } from '../../../../screens/host/index.ts';

export interface EventConnection {
  id: string;
  name: string;
  status: string;
  /** The version of the connection, sent back with a change. */
  revision: unknown;
  config: unknown;
}

export function readConnection(value: unknown): EventConnection {
  const { revision, config } = asRecord(value);
  return { ...texts(value, 'id', 'name', 'status'), revision, config };
}

export const readEvent = (value: unknown) => {
  const { results } = asRecord(value);
  return {
    ...texts(value, 'id', 'status', 'created_at', 'error'),
    results,
  };
};

export const EVENT_KINDS = [
  ...([
    'sent',
    'delivered',
    'open',
    'click',
    'read',
    'bounce',
    'complaint',
    'unsubscribe',
    'failed',
  ] as const),
];

export interface ConnectionForm {
  name: string;
  list: string;
  /** The id of the flow that starts for each contact who is new to the list; empty for none. */
  workflow: string;
  sendsWelcome: boolean;
  identity: string;
  email: string;
  phone: string;
  tags: string;
  fields: { key: string; path: string }[];
  hasObservation: boolean;
  observation: {
    namespace: string;
    channel: string;
    stopsOnOptOut: boolean;
    paths: Record<string, string>;
    /** The other system's name for each of `EVENT_KINDS`. */
    names: Record<string, string>;
  };
  sender: string;
  /** The template's name and language, as "name|language". */
  template: string;
  params: string;
  hasConversion: boolean;
  conversion: { namespace: string; kind: string; paths: Record<string, string> };
}

export const newConnectionForm = (): ConnectionForm => ({
  ...{ name: '', list: '', workflow: '', sendsWelcome: false },
  ...{ identity: 'event_id', email: 'email', phone: 'phone', tags: '', fields: [] },
  hasObservation: false,
  observation: {
    namespace: '',
    channel: 'email',
    stopsOnOptOut: false,
    paths: {
      ...{ reference: 'event.id', message_ref: 'event.message_id', event_type: 'event.type' },
      ...{ occurred_at: 'event.occurred_at', url: '', ip_address: '', user_agent: '' },
    },
    names: Object.fromEntries(EVENT_KINDS.map((kind) => [kind, kind])),
  },
  ...{ sender: '', template: '', params: '[]' },
  hasConversion: false,
  conversion: {
    ...{ namespace: '', kind: 'purchase' },
    paths: {
      ...{ reference: 'order.id', occurred_at: 'order.occurred_at', amount: 'order.amount' },
      ...{ currency: 'order.currency', campaign_id: '' },
    },
  },
});

/** An error that says which part of the form is wrong. */
export class PlanFault extends Error {
  readonly fault: 'fields' | 'events' | 'template' | 'params';
  constructor(fault: PlanFault['fault']) {
    super(fault);
    this.fault = fault;
  }
}

const filled = (paths: Record<string, string>, but: string[] = []) =>
  Object.fromEntries(
    Object.entries(paths)
      .map(([key, path]) => [key, path.trim()] as const)
      .filter(([key, path]) => path && !but.includes(key)),
  );
const hasTwice = (texts: string[]) => new Set(texts).size < texts.length;

/** What happens with each event. `templates` are those that the sender may use now. Throws if the form has a fault. */
export function planOf(form: ConnectionForm, templates: { name: string; language: string }[]) {
  const fields = form.fields.map(({ key, path }) => [key.trim(), path.trim()] as const);
  if (fields.some(([key, path]) => !key || !path) || hasTwice(fields.map(([key]) => key)))
    throw new PlanFault('fields');
  const { email, phone, tags } = form;
  const of = { contact_step: 'contact' };
  const steps: { id: string; action: string; args: object }[] = [
    {
      id: 'contact',
      action: 'audience.contact.upsert',
      args: {
        list_ids: [form.list],
        fields: { ...(email && { email }), ...(phone && { phone }) },
        custom_fields: Object.fromEntries(fields),
        ...(tags.trim() && { tags_path: tags.trim() }),
      },
    },
  ];
  if (form.hasConversion) {
    const { namespace, kind, paths } = form.conversion;
    const args = {
      ...{ ...of, namespace: namespace.trim(), kind },
      fields: filled(paths, kind === 'lead' ? ['amount', 'currency'] : []),
    };
    steps.push({ id: 'conversion', action: 'audience.conversion.record', args });
  }
  if (form.hasObservation) {
    const { namespace, channel, stopsOnOptOut, paths, names } = form.observation;
    const map = Object.entries(filled(names)).map(([ours, theirs]) => [theirs, ours] as const);
    if (hasTwice(map.map(([theirs]) => theirs))) throw new PlanFault('events');
    const args = {
      ...{ ...of, namespace: namespace.trim(), channel, suppress_on_opt_out: stopsOnOptOut },
      ...{ fields: filled(paths), event_map: Object.fromEntries(map) },
    };
    steps.push({ id: 'observation', action: 'audience.observation.record', args });
  }
  if (form.sendsWelcome) {
    const template = templates.find(({ name, language }) => `${name}|${language}` === form.template);
    if (!template || !form.sender) throw new PlanFault('template');
    const template_params: unknown = JSON.parse(form.params);
    if (!Array.isArray(template_params)) throw new PlanFault('params');
    const campaign = {
      ...{ channel: 'whatsapp_template', template_name: template.name, template_language: template.language },
      ...{ sender_phone_number_id: form.sender, template_params, reply_mode: 'inbox' },
    };
    steps.push({
      ...{ id: 'welcome', action: 'audience.campaign.enqueue' },
      args: { ...of, only_new_members: true, campaign },
    });
  }
  if (form.workflow)
    steps.push({
      ...{ id: 'flow', action: 'audience.workflow.enqueue' },
      args: { ...of, workflow_id: form.workflow, only_new_members: true },
    });
  const paths = form.identity.split(',').map((path) => path.trim());
  return { event_key_paths: paths.filter(Boolean), conditions: [], steps };
}

export const readConnections = (answer: unknown) => asList(asRecord(answer).connections).map(readConnection);
