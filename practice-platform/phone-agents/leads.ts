// What callers have confirmed: the inbox of requests, and leads with their follow-up, read from the stored runs.
import { asText, found, refuse, type Call, type Routes } from '../server/routes.ts';
import { assess } from './assessments.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import { timeOf, type FollowUp, type Lead, type Run, type VoiceWork } from './records.ts';
import { outcomeOf } from './runs.ts';

const PAGE = 50;
const MOST_RUNS = 100;
const STATUSES = ['new', 'in_progress', 'qualified', 'won', 'lost', 'done'];

export function leadRoutes({ read, write, ofProfile }: RouteHelpers): Routes {
  const agent = `${BASE}/profiles/{profile}`;
  return {
    [`GET ${agent}/history`]: read(
      ofProfile(({ id }, { runs, leads }) => {
        const own = runs.filter((run) => run.profile_id === id).slice(0, MOST_RUNS);
        const metricsOf = (mode: Run['mode']) => {
          const outcomes = own.filter((run) => run.mode === mode).map(outcomeOf);
          const count = (outcome: string) => outcomes.filter((one) => one === outcome).length;
          return {
            conversations: outcomes.length,
            saved: count('saved'),
            ended_without_request: count('ended_without_request'),
            unfinished: count('unfinished'),
          };
        };
        return {
          metrics: { phone: metricsOf('phone'), simulation: metricsOf('simulation') },
          requests: leads.filter(({ run }) => own.includes(run)).map(requestOf),
          runs: own.map((run) => ({
            ...{ id: run.id, created_at: run.created_at, mode: run.mode },
            ...{ turns: run.events.length, outcome: outcomeOf(run) },
          })),
        };
      }),
    ),
    [`PUT ${agent}/requests/{request}`]: write(
      ofProfile((_, { leads }, { ids, body }) => {
        const lead = found(leads, ids.request);
        expectVersion(lead.work_version, body.version);
        return requestOf(follow(lead, { status: statusIn(body) }));
      }),
    ),

    [`GET ${BASE}/leads`]: read((work, { query }) => {
      const { all, summary, stages } = select(work, query);
      const offset = Number(query.get('offset'));
      const next = offset + PAGE;
      return {
        leads: all.slice(offset, next).map((lead) => leadRecord(work, lead)),
        total: all.length,
        next_offset: next < all.length ? next : null,
        ...{ summary, stages },
      };
    }),
    [`GET ${BASE}/leads/export`]: read((work, { query }) => {
      const { all } = select(work, query);
      const labels = new Map(
        all.flatMap(({ run }) => run.document.fields.map(({ key, label }) => [key, label])),
      );
      const head = ['Saved', 'Agent', 'Stage', 'Next step', 'Due', ...labels.values()];
      const rows = all.map((lead) => [
        ...[lead.created_at, lead.run.document.name, lead.status, lead.next_step, lead.due_at],
        ...[...labels.keys()].map((key) => lead.facts[key] ?? ''),
      ]);
      const csv = [head, ...rows]
        .map((cells) => cells.map((cell) => `"${cell.replaceAll('"', '""')}"`).join(','))
        .join('\r\n');
      return { csv: `\uFEFF${csv}`, filename: `leads-${timeOf().slice(0, 10)}.csv`, rows: all.length };
    }),
    [`GET ${BASE}/leads/{lead}`]: read((work, { ids }) => leadRecord(work, found(work.leads, ids.lead))),
    [`PUT ${BASE}/leads/{lead}`]: write((work, { ids, body }) => {
      const lead = found(work.leads, ids.lead);
      expectVersion(lead.work_version, body.version);
      const due_at = asText(body.due_at);
      if (due_at && !Date.parse(due_at)) throw refuse(422, 'invalid_time');
      return leadRecord(
        work,
        follow(lead, {
          ...{ status: statusIn(body), due_at },
          ...{ next_step: asText(body.next_step).slice(0, 2000), notes: asText(body.notes).slice(0, 8000) },
        }),
      );
    }),
    [`POST ${BASE}/leads/{lead}/analyze`]: write((work, { ids, body }) => {
      const lead = found(work.leads, ids.lead);
      const profile = found(work.profiles, lead.run.profile_id);
      expectVersion(profile.version, body.version);
      if (!profile.draft.qualification?.criteria.length) throw refuse(409, 'criteria_required');
      lead.assessments.unshift(assess(lead, profile));
      return {};
    }),
  };
}

function statusIn({ status }: Call['body']) {
  if (!STATUSES.includes(asText(status))) throw refuse(422, 'invalid_status');
  return asText(status);
}

/** Changes the follow-up of a lead. Each change adds a version. */
function follow(lead: Lead, changes: Partial<FollowUp>) {
  const { status, next_step, due_at, notes } = Object.assign(lead, changes);
  const version = ++lead.work_version;
  lead.changes.unshift({ version, created_at: timeOf(), change: { status, next_step, due_at, notes } });
  return lead;
}

const requestOf = ({ id, kind, facts, status, run, created_at, work_version }: Lead) => ({
  ...{ id, kind, facts, status, simulated: run.mode === 'simulation', created_at },
  ...{ run_id: run.id, work_version },
});

function leadRecord({ profiles }: VoiceWork, lead: Lead) {
  const { run, ...own } = lead;
  const profile = profiles.find(({ id }) => id === run.profile_id);
  return {
    ...own,
    ...requestOf(lead),
    profile_id: run.profile_id,
    profile_name: profile?.draft.name ?? run.document.name,
    field_labels: Object.fromEntries(run.document.fields.map(({ key, label }) => [key, label])),
  };
}

const isOpen = ({ status }: Lead) => !['won', 'lost', 'done'].includes(status);

/** The leads that match a query, for the list, its counts and its export. */
function select({ leads }: VoiceWork, query: URLSearchParams) {
  const given = (name: string) => query.get(name) ?? '';
  const now = Date.now();
  const dayOf = (ms: number) => new Date(ms).toLocaleDateString('en-CA', { timeZone: given('tz') || 'UTC' });
  const isDue = (lead: Lead) => isOpen(lead) && !!lead.due_at;
  const queues: Record<string, (lead: Lead) => boolean> = {
    all: () => true,
    overdue: (lead) => isDue(lead) && Date.parse(lead.due_at) < now,
    today: (lead) => isDue(lead) && dayOf(Date.parse(lead.due_at)) === dayOf(now),
    unplanned: (lead) => isOpen(lead) && !lead.due_at,
    open: isOpen,
  };
  const search = given('query').trim().toLowerCase();
  const within = leads.filter(
    ({ run, facts }) =>
      run.business_id === given('business_id') &&
      (!given('pid') || run.profile_id === given('pid')) &&
      run.mode === given('mode') &&
      Object.values(facts).join(' ').toLowerCase().includes(search),
  );
  const queued = within.filter(queues[given('queue')] ?? queues.all!);
  const all = queued.filter(({ status }) => !given('status') || status === given('status'));
  if (given('sort') === 'oldest') all.reverse();
  // leads without a deadline come last
  if (given('sort') === 'due')
    all.sort(
      (one, other) => (Date.parse(one.due_at) || Infinity) - (Date.parse(other.due_at) || Infinity) || 0,
    );
  return {
    all,
    summary: Object.fromEntries(
      Object.entries(queues).map(([name, holds]) => [`${name}_count`, within.filter(holds).length]),
    ),
    stages: STATUSES.map((status) => ({
      status,
      leads: queued.filter((lead) => lead.status === status).length,
    })),
  };
}
