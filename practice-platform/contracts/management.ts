// What a team records about its contracts: owners, dates, obligations, and what an assistant finds in them.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { practiceAccounts } from '../accounts/accounts.ts';
import type { Desk } from './desk.ts';
import { textsOf } from './pdf.ts';
import { signersOf, type Contract, type Tracking } from './records.ts';

const BASE = '/api/contracts';
const LIST = 200;

const isDate = (text: string) => /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text));
const today = () => new Date().toISOString().slice(0, 10);
const shifted = (date: string, { months = 0, days = 0 }) => {
  const at = new Date(`${date}T00:00:00Z`);
  at.setUTCMonth(at.getUTCMonth() + months);
  return new Date(at.getTime() + days * DAY_MS).toISOString().slice(0, 10);
};

function projection({ tracking = {}, completed_at }: Contract) {
  const now = today();
  const {
    start_mode,
    duration_months = 0,
    renewal = 'none',
    notice_days = 0,
    terminated_on = '',
    obligations = [],
  } = tracking;
  const effective_date =
    start_mode === 'signature' ? completed_at.slice(0, 10) : (tracking.effective_date ?? '');
  const end_date =
    tracking.end_date ||
    (effective_date && duration_months ? shifted(effective_date, { months: duration_months, days: -1 }) : '');
  const notice_date = end_date && renewal !== 'none' ? shifted(end_date, { days: -notice_days }) : '';
  const state = !Object.keys(tracking).length
    ? 'unconfigured'
    : terminated_on && terminated_on <= now
      ? 'terminated'
      : !effective_date
        ? 'unknown'
        : effective_date > now
          ? 'future'
          : end_date && end_date < now
            ? 'ended'
            : notice_date && notice_date <= now
              ? 'renewal_review'
              : 'active';
  const milestones = [
    ...Object.entries({
      effective: effective_date,
      end: end_date,
      notice: notice_date,
      termination: terminated_on,
    })
      .filter(([, date]) => date)
      .map(([kind, date]) => ({ kind, date })),
    ...obligations
      .filter(({ status, due_date }) => status === 'open' && due_date)
      .map(({ title, due_date }) => ({ kind: 'obligation', date: due_date, title })),
  ];
  return { today: now, state, effective_date, end_date, notice_date, milestones };
}

export function managementRoutes(desk: Desk): Routes {
  const { allowed, contractOf, event, actorOf } = desk;

  const people = (workspace: ReturnType<typeof allowed>) =>
    practiceAccounts
      .filter(
        ({ id, email }) => workspace.owner === id || workspace.members.some((one) => one.email === email),
      )
      .map(({ id, email }) => ({ user_id: id, email }));

  const inWorkspace = (call: Call) => {
    const workspace = allowed(call, 'view');
    const own = desk.contracts.filter((one) => one.workspace_id === workspace.id && !one.archived);
    return { workspace, own };
  };
  const tracked = (call: Call) =>
    inWorkspace(call)
      .own.filter(({ tracking }) => tracking)
      .map((one) => ({ id: one.id, title: one.spec.title, projection: projection(one) }));

  const lifecycle = (contract: Contract) => ({
    settings: contract.tracking ?? {},
    revision: contract.tracking_revision,
    projection: projection(contract),
    reminders_available: true,
  });

  function checkTracking({ obligations = [], ...settings }: Partial<Tracking>) {
    const dates = [settings.effective_date, settings.end_date, settings.terminated_on];
    if (dates.some((date) => date && !isDate(date))) throw new Refusal(422, 'invalid_date');
    if (settings.end_date && settings.duration_months) throw new Refusal(422, 'choose_end_or_duration');
    if (settings.start_mode === 'date' && !settings.effective_date && settings.duration_months)
      throw new Refusal(422, 'effective_date_required');
    const hasEnd = settings.end_date || settings.duration_months;
    if (settings.renewal !== 'none' && !hasEnd) throw new Refusal(422, 'contract_end_required');
    try {
      new Intl.DateTimeFormat('en', { timeZone: settings.timezone });
    } catch {
      throw new Refusal(422, 'invalid_timezone');
    }
    const isBad = obligations.some(({ title, due_date }) => !title.trim() || (due_date && !isDate(due_date)));
    if (isBad || obligations.length > 100) throw new Refusal(422, 'invalid_lifecycle');
  }

  return {
    [`GET ${BASE}/envelopes/{id}/signing-password`]: (call) => ({
      body: { configured: !!contractOf(call).password, available: true },
    }),
    [`PUT ${BASE}/envelopes/{id}/signing-password`]: (call) => {
      const contract = contractOf(call, 'edit');
      const { password, revision } = call.body;
      if (contract.status !== 'draft' || revision !== contract.revision)
        throw new Refusal(409, 'draft_changed_reload');
      const text = asText(password);
      if (password !== null && (text.length < 8 || text.length > 128))
        throw new Refusal(422, 'signing_password_length');
      contract.password = text;
      contract.revision++;
      return { body: { configured: !!text } };
    },
    [`GET ${BASE}/workspaces/{wid}/lifecycle-assignees`]: (call) => ({ body: people(allowed(call, 'view')) }),
    [`PUT ${BASE}/envelopes/{id}/management`]: (call) => {
      const contract = contractOf(call, 'edit');
      const { folder, tags, notes, follow_up, revision, assignee_id } = call.body;
      if (revision !== contract.management_revision) throw new Refusal(409, 'document_changed_reload');
      const list = Array.isArray(tags) ? tags.map(asText) : [];
      if (list.length > 20 || list.some((tag) => tag.length > 60)) throw new Refusal(422, 'invalid_tags');
      if (follow_up && !isDate(asText(follow_up))) throw new Refusal(422, 'invalid_date');
      Object.assign(contract, {
        folder: asText(folder).trim(),
        tags: list,
        management: {
          notes: asText(notes),
          follow_up: asText(follow_up),
          assignee_id: asText(assignee_id),
        },
        management_revision: contract.management_revision + 1,
      });
      event(contract, 'management_updated', actorOf(call));
      return { body: { ok: true } };
    },
    [`PUT ${BASE}/envelopes/{id}/reminder-schedule`]: (call) => {
      const contract = contractOf(call, 'send');
      const days = Number(call.body.days);
      if (!(days >= 0 && days <= 30)) throw new Refusal(422, 'invalid_reminder_interval');
      contract.reminder_days = days;
      event(contract, 'reminder_schedule_updated', actorOf(call));
      return { body: { ok: true } };
    },
    [`GET ${BASE}/envelopes/{id}/lifecycle`]: (call) => ({ body: lifecycle(contractOf(call)) }),
    [`PUT ${BASE}/envelopes/{id}/lifecycle`]: (call) => {
      const contract = contractOf(call, 'edit');
      if (call.body.revision !== contract.tracking_revision)
        throw new Refusal(409, 'document_changed_reload');
      const settings = call.body.settings as Tracking;
      checkTracking(settings);
      contract.tracking = settings;
      contract.tracking_revision++;
      event(contract, 'lifecycle_updated', actorOf(call));
      return { body: lifecycle(contract) };
    },
    [`POST ${BASE}/envelopes/{id}/analysis`]: async (call) => {
      const contract = contractOf(call, 'edit');
      const wanted =
        asText(call.body.question)
          .toLowerCase()
          .match(/[\p{L}\d]{4,}/gu) ?? [];
      const unreadable_pages: { page: number }[] = [];
      const found: { text: string; score: number; document_name: string; page: number }[] = [];
      for (const id of contract.spec.documents) {
        const file = desk.files.get(id);
        if (!file) continue;
        for (const [at, text] of (await textsOf(await file.bytes())).entries()) {
          if (!text.trim()) unreadable_pages.push({ page: at + 1 });
          const sentences = text.replace(/\s+/g, ' ').match(/[^.!?]{25,}[.!?]/g) ?? [];
          for (const quote of sentences) {
            const score = wanted.length
              ? wanted.filter((word) => quote.toLowerCase().includes(word.slice(0, 6))).length
              : Number(/\d|must|shall|תשלום|ימים/i.test(quote));
            if (score) found.push({ text: quote.trim(), score, document_name: file.name, page: at + 1 });
          }
        }
      }
      const best = found.sort((one, other) => other.score - one.score).slice(0, wanted.length ? 1 : 3);
      const findings = best.map(({ text, document_name, page }) => ({
        text: wanted.length ? `The document says: ${text}` : `Worth checking: ${text}`,
        citations: [{ document_name, page, quote: text }],
      }));
      return { body: { unreadable_pages, findings } };
    },

    [`GET ${BASE}/workspaces/{wid}/lifecycle`]: (call) => ({ body: tracked(call) }),
    [`GET ${BASE}/workspaces/{wid}/lifecycle.ics`]: (call) => {
      const text = (value: string) => value.replace(/([\\;,])/g, '\\$1').replace(/\r?\n/g, '\\n');
      const events = tracked(call).flatMap(({ id, title, projection: { milestones } }) =>
        milestones.flatMap((one, at) => [
          'BEGIN:VEVENT',
          `UID:${id}-${at}@practice`,
          `DTSTART;VALUE=DATE:${one.date.replaceAll('-', '')}`,
          `SUMMARY:${text(`${title}: ${'title' in one ? one.title : one.kind}`)}`,
          'END:VEVENT',
        ]),
      );
      const body = [
        'BEGIN:VCALENDAR',
        'VERSION:2.0',
        'PRODID:-//Practice//EN',
        ...events,
        'END:VCALENDAR',
        '',
      ];
      return { headers: { 'content-type': 'text/calendar' }, body: body.join('\r\n') };
    },
    [`GET ${BASE}/workspaces/{wid}/work-queue`]: (call) => {
      const { workspace, own } = inWorkspace(call);
      const names = new Map(people(workspace).map(({ user_id, email }) => [user_id, email]));
      const items = own
        .filter(
          ({ requests, management }) => requests.length || management.assignee_id || management.follow_up,
        )
        .map(({ id, spec, requests, management }) => ({
          id,
          title: spec.title,
          recipient: signersOf(spec)[0]?.name ?? '',
          open_requests: requests.filter(({ status }) => status === 'open').length,
          management,
          assignee_name: names.get(management.assignee_id) ?? '',
        }));
      return { body: { items: items.slice(0, LIST), truncated: items.length > LIST } };
    },
    [`GET ${BASE}/workspaces/{wid}/process-report`]: (call) => {
      const { own } = inWorkspace(call);
      const items = own
        .filter(({ status }) => status !== 'draft')
        .flatMap((one) =>
          signersOf(one.spec).map((recipient) => {
            const state = desk.stateOf(one, recipient);
            const sent = one.events.find(({ kind }) => kind === 'sent')?.at;
            const until = one.signatures[recipient.id]?.at ?? new Date().toISOString().slice(0, -1);
            const hours = sent && (Date.parse(`${until}Z`) - Date.parse(`${sent}Z`)) / 3600_000;
            return {
              id: one.id,
              title: one.spec.title,
              recipient: recipient.name || one.signatures[recipient.id]?.signer_name || recipient.email,
              state: state === 'opened' ? 'waiting' : state,
              hours: hours && state !== 'waiting_order' ? Math.round(hours) : null,
            };
          }),
        );
      return { body: { items: items.slice(0, LIST), truncated: items.length > LIST } };
    },
  };
}
