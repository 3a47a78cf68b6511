// What happens after a call in which the caller has confirmed the details: the caller becomes a contact, joins lists
// and a journey (a series of messages), and agents get tasks.
import { randomUUID } from 'node:crypto';
import { audiencesOf } from '../outreach/audiences.ts';
import { addToList, joinContact } from '../outreach/contact-store.ts';
import { walk } from '../outreach/journeys/engine.ts';
import { startRun } from '../outreach/journeys/routes.ts';
import { addEvent, type Audience, type Contact } from '../outreach/records.ts';
import type { Ground } from '../ground.ts';
import { found, Refusal, refuse } from '../server/routes.ts';
import { sharedStore } from '../shared-store.ts';
import { handedTasks } from '../background-tasks/handed-tasks.ts';
import { defaultIntegrations, timeOf, type Integrations, type Lead, type RouteCondition } from './records.ts';
import { openVoiceStore } from './store.ts';

type Facts = Lead['facts'];

interface Result {
  skipped?: boolean;
  reason?: string;
  execution_status?: string;
  contact_id?: string;
  task_id?: string;
  campaign_id?: string;
  conversion_id?: string;
}

interface HandoffEvent {
  id: string;
  lead: Lead;
  status: 'queued' | 'retry' | 'failed' | 'completed' | 'paused';
  created_at: string;
  /** Results by step. Missing steps are still to be done. */
  results: Record<string, Result>;
  error?: string;
}

interface Connected {
  /** Set once the owner has published settings for follow-ups. */
  source?: { status: 'active' | 'paused'; revision: number };
  /** Newest first. */
  events: HandoffEvent[];
}

export const followThroughOf = sharedStore(openFollowThrough);

export const settingsIn = ({ integrations }: { integrations?: Partial<Integrations> }): Integrations => ({
  ...defaultIntegrations,
  ...integrations,
});

const holds = (when: RouteCondition[], facts: Facts) =>
  when.every(
    ({ field, equals }) => (facts[field] ?? '').trim().toLowerCase() === equals.trim().toLowerCase(),
  );

const detailsOf = ({ fields }: NonNullable<Integrations['contact']>, facts: Facts) => ({
  full_name: facts[fields.full_name ?? ''] ?? '',
  email: facts[fields.email ?? ''] ?? '',
  phone: facts[fields.phone ?? ''] ?? '',
});

const contactsLike = (audience: Audience, { email, phone }: { email: string; phone: string }) =>
  [...audience.contacts.values()].filter(
    (one) => (email && one.email === email) || (phone && one.phone === phone),
  );

function openFollowThrough(ground: Ground) {
  const { workOf } = ground.shared(openVoiceStore);
  const audiences = audiencesOf(ground);
  const tasks = ground.shared(handedTasks);
  const all = new Map<string, Connected>();

  function of(profile: string): Connected {
    const isReady = profile === 'voice-orders';
    const connected = all.get(profile) ?? (isReady ? readyHandoffs() : { events: [] });
    all.set(profile, connected);
    return connected;
  }

  /** Carries out the steps of a follow-up that aren't done yet, such as adding the caller to a list. */
  function carryOut(event: HandoffEvent) {
    const { lead, results } = event;
    const { run, facts } = lead;
    const settings = settingsIn(run.document);
    const audience = audiences.of(run.owner);
    try {
      for (const [name, act] of stepsOf(settings, facts, audience, event)) results[name] ??= act();
      Object.assign(event, { status: 'completed', error: undefined });
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      Object.assign(event, { status: 'failed', error: Object(failure.detail).code });
    }
  }

  /** Gives the agent a task and returns its id; undefined if the agent no longer exists. */
  function handTask({ run, facts }: Lead, agentId: string, instructions: string, at?: number) {
    const agent = ground.businesses.withId(run.business_id)?.agents.find(({ id }) => id === agentId);
    if (!agent) return undefined;
    const told = Object.entries(facts).map(
      ([key, value]) => `${run.document.fields.find((one) => one.key === key)?.label ?? key}: ${value}`,
    );
    const title = `${run.document.name}: ${facts.name ?? facts.request ?? ''}`;
    const task = { title, instructions: [instructions, ...told].join('\n') };
    return tasks.hand(run.business_id, agent, task, at);
  }

  /**
   * Follow-ups for the latest calls that the bakery's agent "Order line" has taken. The second one stopped half-way.
   */
  function readyHandoffs(): Connected {
    const { leads } = workOf('owner-dana');
    const latest = leads.filter(({ run }) => run.mode === 'phone' && run.document.integrations).slice(0, 5);
    const events = latest.map((lead, at): HandoffEvent => {
      const contact = { contact_id: `contact-${at * 9 + 1}` };
      const isHalf = at === 1;
      const { agent_id = '', instructions = '' } = settingsIn(lead.run.document).handoffs[0] ?? {};
      const task_id = isHalf ? '' : handTask(lead, agent_id, instructions, Date.parse(lead.created_at));
      return {
        ...{ id: `handoff-${at + 1}`, lead, created_at: lead.created_at },
        status: isHalf ? 'failed' : 'completed',
        results: {
          _identity: contact,
          contact,
          ...(task_id && { agent_1: { task_id, execution_status: 'queued' } }),
        },
        error: isHalf ? 'agent_unavailable' : undefined,
      };
    });
    return { source: { status: 'active', revision: 2 }, events };
  }

  function stepsOf(settings: Integrations, facts: Facts, audience: Audience, event: HandoffEvent) {
    const { contact: wanted, segments, workflow_id, only_new_members, handoffs, record_lead } = settings;
    const { run } = event.lead;
    let isNew = false;
    const join = (list: string, contact: Contact) => {
      const own = audience.lists.find(({ id }) => id === list);
      if (!own) throw refuse(409, 'list_unavailable');
      isNew ||= !own.members.has(contact.id);
      addToList(audience, own, contact);
    };
    const contactOf = () => audience.contacts.get(event.results.contact?.contact_id ?? '')!;

    const steps: [name: string, act: () => Result][] = [];
    if (wanted) {
      steps.push([
        'contact',
        () => {
          const details = detailsOf(wanted, facts);
          if (contactsLike(audience, details).length > 1) throw refuse(409, 'contact_identity_conflict');
          const contact = joinContact(audience, details, 'agent');
          contact.tags = [...new Set([...contact.tags, ...wanted.tags])];
          for (const [key, field] of Object.entries(wanted.custom_fields))
            if (facts[field]) contact.fields[key] = facts[field];
          for (const list of wanted.list_ids) join(list, contact);
          return { contact_id: contact.id };
        },
      ]);
      segments.forEach(({ list_id, when }, at) =>
        steps.push([
          `segment_${at + 1}`,
          () => {
            if (!holds(when, facts)) return { skipped: true, reason: 'condition' };
            join(list_id, contactOf());
            return { contact_id: contactOf().id };
          },
        ]),
      );
      if (workflow_id)
        steps.push([
          'journey',
          () => {
            const journey = audience.workflows.find(({ id }) => id === workflow_id);
            if (!journey) throw refuse(409, 'journey_unavailable');
            if (contactOf().status !== 'active') return { skipped: true, reason: 'contact_suppressed' };
            if (only_new_members && !isNew) return { skipped: true, reason: 'already_member' };
            startRun(audience, journey, contactOf().id);
            return { campaign_id: audience.journeyRuns.at(-1)!.id, execution_status: 'queued' };
          },
        ]);
      if (record_lead)
        steps.push([
          'lead',
          () => {
            const reference = event.lead.id;
            addEvent(audience, contactOf().id, {
              ...{ kind: 'conversions', at: Date.now(), title: run.document.name, reference },
              namespace: 'voice',
            });
            return { conversion_id: `conversion-${reference}` };
          },
        ]);
    }
    handoffs.forEach(({ agent_id, instructions, when }, at) =>
      steps.push([
        `agent_${at + 1}`,
        () => {
          if (!holds(when, facts)) return { skipped: true, reason: 'condition' };
          const id = handTask(event.lead, agent_id, instructions);
          if (!id) throw refuse(409, 'agent_unavailable');
          return { task_id: id, execution_status: 'queued' };
        },
      ]),
    );
    return steps;
  }

  /** The current state of a task or journey that a follow-up has started. */
  function outcomeOf({ task_id, campaign_id }: Result, { lead }: HandoffEvent) {
    if (campaign_id) {
      const audience = audiences.of(lead.run.owner);
      walk(audience);
      const run = audience.journeyRuns.find(({ id }) => id === campaign_id);
      return run
        ? { available: true, kind: 'journey', states: { [run.status]: 1 }, entry_delivery: { sent: 1 } }
        : { available: false };
    }
    const task = task_id && tasks.stateOf(task_id);
    if (!task) return task_id ? { available: false } : undefined;
    const { title, agent_id, status, last_status } = task;
    return {
      ...{ available: true, kind: 'agent_task', name: title, agent_id, state: status },
      ...{ run_state: last_status, last_status },
    };
  }

  return {
    /** Begins the follow-up of a phone call that has saved a lead, if the agent's flow asks for one. */
    begin(owner: string, leadId: string) {
      const lead = found(workOf(owner).leads, leadId);
      const { source, events } = of(lead.run.profile_id);
      if (!source || !settingsIn(lead.run.document).enabled) return;
      const event: HandoffEvent = {
        ...{ id: `handoff-${randomUUID().slice(0, 8)}`, lead, created_at: timeOf(), results: {} },
        status: source.status === 'active' ? 'queued' : 'paused',
      };
      events.unshift(event);
      if (source.status === 'active') carryOut(event);
    },
    /** Has to be called when an agent's settings were published. `isOn`: whether they switch on follow-ups. */
    publish(profile: string, isOn: boolean) {
      const connected = of(profile);
      if (connected.source || isOn)
        connected.source = {
          status: connected.source?.status ?? 'active',
          revision: (connected.source?.revision ?? 0) + 1,
        };
    },
    of,
    /** Pauses or resumes follow-ups. Resuming carries out those that had to wait. */
    turn(profile: string, status: 'active' | 'paused') {
      const { source, events } = of(profile);
      if (!source) return;
      Object.assign(source, { status, revision: source.revision + 1 });
      if (status === 'active') events.filter((one) => one.status === 'paused').forEach(carryOut);
    },
    retry: carryOut,
    activityOf(profile: string) {
      const { source, events } = of(profile);
      return {
        checked_at: timeOf(),
        source,
        events: events.map((event) => {
          const { lead: _, ...told } = event;
          const outcomes = Object.entries(event.results).flatMap(([name, result]) => {
            const outcome = outcomeOf(result, event);
            return outcome ? [[name, outcome]] : [];
          });
          return { ...told, outcomes: Object.fromEntries(outcomes) as object };
        }),
      };
    },
    /**
     * Returns what a follow-up with these settings would do for a caller who has confirmed the details `facts`, without
     * doing it.
     */
    preview(owner: string, settings: Integrations, facts: Facts) {
      const { contact, segments, workflow_id, handoffs, record_lead } = settings;
      const steps: object[] = [];
      if (contact) {
        const details = detailsOf(contact, facts);
        const isKnown = contactsLike(audiences.of(owner), details).length > 0;
        const custom = Object.entries(contact.custom_fields).map(([key, field]) => [key, facts[field] ?? '']);
        const mapped = Object.entries(details).filter(([key]) => key in contact.fields);
        steps.push({
          ...{ id: 'contact', action: 'audience.contact.upsert', matches: true, list_ids: contact.list_ids },
          identity: { operation: isKnown ? 'update' : 'create' },
          mapped_fields: {
            ...Object.fromEntries(mapped),
            ...(custom.length && { fields: Object.fromEntries(custom) as object }),
          },
        });
        segments.forEach(({ list_id, when }, at) =>
          steps.push({
            ...{ id: `segment_${at + 1}`, action: 'audience.contact.upsert', target: list_id },
            matches: holds(when, facts),
          }),
        );
        if (workflow_id)
          steps.push({
            ...{ id: 'journey', action: 'audience.workflow.enqueue', target: workflow_id },
            matches: true,
          });
        if (record_lead) steps.push({ id: 'lead', action: 'audience.conversion.record', matches: true });
      }
      handoffs.forEach(({ agent_id, when }, at) =>
        steps.push({
          ...{ id: `agent_${at + 1}`, action: 'agent.task.enqueue', target: agent_id },
          matches: holds(when, facts),
        }),
      );
      return { steps };
    },
  };
}
