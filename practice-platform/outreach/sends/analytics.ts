// The reports on sent messages and what came of them. Each request computes its report anew.
import Papa from 'papaparse';
import { DAY_MS } from '../../../app/src/shared/durations.ts';
import { timeAt, type Call } from '../../server/routes.ts';
import { page, sorted } from '../contact-queries.ts';
import { type Audience, type ContactEvent } from '../records.ts';
import { allMessages, countsOf, groupedBy, type SentMessage } from './messages.ts';

const dayOf = (at: number) => timeAt(at).slice(0, 10);

function periodOf(query: URLSearchParams) {
  const [from, to] = ['start', 'end'].map((key) => Date.parse(`${query.get(key)}T00:00Z`)) as [
    number,
    number,
  ];
  return (at: number) => at >= from && at < to + DAY_MS;
}

/** For each day of the period, even one without messages: how many were sent, opened, clicked and so on. */
function daily(messages: SentMessage[], query: URLSearchParams) {
  const byDay = groupedBy(messages, ({ at }) => dayOf(at));
  const [from, to] = ['start', 'end'].map((key) => Date.parse(`${query.get(key)}T00:00Z`)) as [
    number,
    number,
  ];
  return Array.from({ length: (to - from) / DAY_MS + 1 }, (_, at) => {
    const day = dayOf(from + at * DAY_MS);
    return { day, ...countsOf(byDay.get(day) ?? []) };
  });
}

export function metrics(audience: Audience, { query }: Call) {
  const isIn = periodOf(query);
  const channel = query.get('channel');
  const messages = allMessages(audience).filter(
    (one) => isIn(one.at) && (!channel || one.channel === channel),
  );
  const names = new Map(audience.sends.campaigns.map(({ id, name }) => [id, name]));
  const campaigns = [...groupedBy(messages, ({ campaign_id }) => campaign_id)].map(([id, own]) => ({
    id: id || 'direct',
    name: names.get(id) ?? '',
    ...countsOf(own),
  }));
  return {
    totals: countsOf(messages),
    daily: messages.length ? daily(messages, query) : [],
    campaigns: page(
      sorted(campaigns, query.get('sort') || 'messages', query.get('direction') || 'desc'),
      query,
    ),
    channels: [...groupedBy(messages, (one) => one.channel)].map(([name, own]) => ({
      channel: name,
      ...countsOf(own),
    })),
    count: campaigns.length,
  };
}

type Row = Record<string, unknown>;
interface Report {
  totals: Row;
  rows: Row[];
  money?: Row[];
}

const eventTypes: Partial<Record<ContactEvent['kind'], string>> = {
  sent: 'sent',
  delivered: 'delivered',
  read: 'read',
  failed: 'failed',
  opened: 'open',
  clicked: 'click',
};

function eventRows(audience: Audience, query: URLSearchParams): Row[] {
  const isIn = periodOf(query);
  const wanted = (key: string) => query.get(key) || undefined;
  const automation = wanted('automation');
  const names = new Map(audience.sends.campaigns.map(({ id, name }) => [id, name]));
  const rows: Row[] = [];
  for (const [contact_id, events] of audience.events)
    for (const [index, event] of events.entries()) {
      const event_type = eventTypes[event.kind];
      const { at, channel, campaign_id = '', url = '', suspected = false, namespace = '' } = event;
      const source = namespace ? 'external' : 'native';
      if (
        !event_type ||
        at > Date.now() ||
        !isIn(at) ||
        (wanted('channel') ?? channel) !== channel ||
        (wanted('campaign_id') ?? campaign_id) !== campaign_id ||
        (wanted('event_type') ?? event_type) !== event_type ||
        (wanted('url') ?? url) !== url ||
        (wanted('evidence_source') ?? source) !== source ||
        (wanted('namespace') ?? namespace) !== namespace ||
        (automation === 'suspected' && !suspected) ||
        (automation === 'exclude_suspected' && suspected)
      )
        continue;
      rows.push({
        ...{ id: `${contact_id}-${index}`, occurred_at: timeAt(at), event_type, channel, url, contact_id },
        ...{ namespace, message: event.message },
        campaign: names.get(campaign_id) ?? '',
        source: namespace ? 'external_provider_report' : 'platform',
        automation: suspected ? 'suspected' : 'unknown',
        ip_address: event.ip_address ?? '',
        user_agent: event.user_agent ?? '',
      });
    }
  return rows.sort((one, other) => (String(one.occurred_at) > String(other.occurred_at) ? -1 : 1));
}

const distinct = (rows: Row[], key: string) => new Set(rows.map((row) => row[key])).size;

function links(audience: Audience, query: URLSearchParams): Report {
  const clicks = eventRows(audience, query).filter(({ url }) => url);
  const rows = [...groupedBy(clicks, ({ url, channel }) => `${url}\n${channel}`).values()].map((own) => ({
    url: own[0]!.url,
    channel: own[0]!.channel,
    observations: own.length,
    unique_messages: distinct(own, 'message'),
    unique_contacts: distinct(own, 'contact_id'),
    suspected_automated: own.filter(({ automation }) => automation === 'suspected').length,
    first_at: own.at(-1)!.occurred_at,
    last_at: own[0]!.occurred_at,
  }));
  const totals = { observations: clicks.length, unique_contacts: distinct(clicks, 'contact_id') };
  return { totals, rows: sorted(rows, 'observations', 'desc') };
}

function runsOf(audience: Audience, query: URLSearchParams) {
  const isIn = periodOf(query);
  const flow = query.get('workflow_id');
  return audience.runs.filter(({ at, workflow_id }) => isIn(at) && (!flow || flow === workflow_id));
}

function flows(audience: Audience, query: URLSearchParams): Report {
  const figures = (runs: Audience['runs']) => {
    const are = (status: string) => runs.filter((run) => run.status === status).length;
    const converted_runs = runs.filter(({ goal }) => goal).length;
    return {
      runs: runs.length,
      contacts: new Set(runs.map(({ contact }) => contact)).size,
      ...{ completed: are('completed'), failed: are('failed'), active: are('active') },
      ...{ paused: are('paused'), stopped: are('stopped'), converted_runs },
      conversion_rate: runs.length ? converted_runs / runs.length : 0,
    };
  };
  const runs = runsOf(audience, query);
  const rows = [...groupedBy(runs, ({ workflow_id }) => workflow_id)].map(([workflow_id, own]) => ({
    workflow_id,
    name: audience.workflows.find(({ id }) => id === workflow_id)?.name ?? workflow_id,
    ...figures(own),
  }));
  return { totals: figures(runs), rows };
}

function goals(audience: Audience, query: URLSearchParams): Report {
  const runs = runsOf(audience, query);
  const reached = runs.filter(({ goal }) => goal);
  const rows = [...groupedBy(reached, ({ workflow_id, goal }) => `${workflow_id}\n${goal}`).values()].map(
    (own) => {
      const { workflow_id, goal } = own[0]!;
      const all = runs.filter((run) => run.workflow_id === workflow_id).length;
      return {
        ...{ workflow_id, goal, runs: all, converted_runs: own.length, observations: own.length },
        name: audience.workflows.find(({ id }) => id === workflow_id)?.name ?? workflow_id,
        conversion_rate: own.length / all,
        contacts: new Set(own.map(({ contact }) => contact)).size,
      };
    },
  );
  return { totals: { runs: runs.length, converted_runs: reached.length }, rows };
}

function growth(audience: Audience, query: URLSearchParams): Report {
  const isIn = periodOf(query);
  const added = [...audience.contacts.values()].filter(({ created_at }) =>
    isIn(Date.parse(`${created_at}Z`)),
  );
  const figures = (all: typeof added) => {
    const are = (...statuses: string[]) => all.filter(({ status }) => statuses.includes(status)).length;
    return {
      contacts: all.length,
      active: are('active'),
      unsubscribed: are('unsubscribed'),
      suppressed: are('suppressed', 'bounced'),
    };
  };
  const rows = [
    ...groupedBy(added, ({ created_at, source_type }) => `${created_at.slice(0, 10)}\n${source_type}`),
  ].map(([key, own]) => ({ day: key.split('\n')[0], source_type: key.split('\n')[1], ...figures(own) }));
  return { totals: figures(added), rows: sorted(rows, 'day', 'desc') };
}

function conversions(audience: Audience, query: URLSearchParams): Report {
  const isIn = periodOf(query);
  const campaign = query.get('campaign_id');
  const names = new Map(audience.sends.campaigns.map(({ id, name }) => [id, name]));
  const rows: Row[] = [];
  for (const [contact_id, events] of audience.events)
    for (const { kind, at, status, campaign_id = '', ...event } of events) {
      if (kind !== 'conversions' || !isIn(at) || (campaign && campaign !== campaign_id)) continue;
      const { reference = '', amount = '', currency = '', namespace = '' } = event;
      rows.push({
        ...{ id: reference, kind: status, reference, amount, currency, namespace, contact_id },
        occurred_at: timeAt(at),
        received_at: timeAt(at + 4000),
        campaign: names.get(campaign_id) ?? '',
      });
    }
  const sum = (own: Row[], kind: string) =>
    own
      .filter((row) => row.kind === kind)
      .reduce((all, { amount }) => all + Math.round(Number(amount) * 100), 0);
  const money = [...groupedBy(rows, ({ currency }) => String(currency))].map(([currency, own]) => {
    const [purchases, refunds] = [sum(own, 'purchase'), sum(own, 'refund')];
    const written = (cents: number) => (cents / 100).toFixed(4);
    return {
      ...{ currency, net: written(purchases - refunds) },
      ...{ purchases: written(purchases), refunds: written(refunds) },
    };
  });
  return {
    totals: { contacts: distinct(rows, 'contact_id') },
    rows: sorted(rows, 'occurred_at', 'desc'),
    money,
  };
}

export function explore(audience: Audience, { query }: Call) {
  const views: Record<string, () => Report> = {
    events() {
      const rows = eventRows(audience, query);
      return {
        totals: { observations: rows.length, unique_contacts: distinct(rows, 'contact_id') },
        rows,
      };
    },
    links: () => links(audience, query),
    flows: () => flows(audience, query),
    goals: () => goals(audience, query),
    growth: () => growth(audience, query),
    conversions: () => conversions(audience, query),
  };
  const { rows, ...report } = (views[query.get('view') ?? ''] ?? views.events!)();
  const shown = page(rows, query);
  const next = Number(query.get('offset')) + shown.length;
  return {
    ...report,
    rows: shown,
    count: rows.length,
    next_offset: next < rows.length ? next : null,
    // texts that look like formulas aren't escaped here: the app has to do that when it saves the file
    ...(query.get('export_csv') === 'true' && { csv: Papa.unparse(shown) }),
  };
}
