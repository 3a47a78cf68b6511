// The time clock of each account. Boards, hours and pay are computed from the stored shifts.
import { randomBytes, randomUUID } from 'node:crypto';
import { HOUR_MS, MINUTE_MS } from '../../app/src/shared/durations.ts';
import { fromLocalInput, hhmm, isTimeZone, partsInZone } from '../../app/src/shared/zoned-time.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import {
  asText,
  found,
  refuse,
  Refusal,
  timeNow,
  type Call,
  type Reply,
  type Routes,
} from '../server/routes.ts';
import { LINKS, personalPages } from './personal-link.ts';
import { fillClock, noClock, readyClock } from './ready-data.ts';
import { dateOf, dayNumber, plusDays, type Clock, type Employee, type Entry } from './records.ts';
import { monthOf, report } from './report.ts';
import { ruleSets } from './rule-sets.ts';

const BASE = '/api/time-clock';
const NEW_LINKS_A_MINUTE = 5;

const invalid = (...fields: string[]) =>
  new Refusal(
    422,
    fields.map((field) => ({ loc: ['body', field], msg: 'Not valid' })),
  );

export function open({ server, accounts: { accountOf } }: Ground) {
  let enabled = true;
  /** The change that will fail, counted from now: 1 is the next one. 0 if none will. */
  let untilFailure = 0;
  const clocks = new Map<string, Clock>();
  const newLinks: number[] = [];

  function clockOf(call: Call): Clock {
    const { id } = accountOf(call);
    if (!enabled) throw refuse(403, 'time_clock_disabled');
    return clockFor(id);
  }
  function clockFor(owner: string) {
    const clock = clocks.get(owner) ?? (owner === 'owner-dana' ? readyClock() : noClock());
    clocks.set(owner, clock);
    return clock;
  }

  const controls = {
    switchTo: (on: boolean) => void (enabled = on),
    /** Gives the first owner this many employees. */
    fill: (employees = 200) => fillClock(clockFor('owner-dana'), employees),
    /** The second write from now fails and changes nothing. */
    failSecondWrite: () => void (untilFailure = 2),
  };

  const read =
    (answer: (clock: Clock, call: Call) => unknown) =>
    (call: Call): Reply => ({ body: answer(clockOf(call), call) });
  const write = (change: (clock: Clock, call: Call) => unknown) =>
    read((clock, call) => {
      if (untilFailure && !--untilFailure) throw new Refusal(500, 'The practice platform was told to fail');
      return change(clock, call) ?? { ok: true };
    });

  const routes: Routes = {
    'GET /api/time-clock/access': (call) => {
      accountOf(call);
      return { body: { enabled } };
    },
    [`GET ${BASE}/overview`]: read(overview),
    [`GET ${BASE}/settings`]: read(({ settings }) =>
      settings.exists ? { ...settings, rule_overrides: overridesOf(settings) } : { exists: false },
    ),
    [`PUT ${BASE}/settings`]: write(saveSettings),
    [`GET ${BASE}/rulesets`]: read(() => ({ rulesets: ruleSets })),
    [`GET ${BASE}/report`]: read((clock, { query }) =>
      report(clock, periodOf(query.get('period')), query.get('employee_id') ?? ''),
    ),
    [`GET ${BASE}/report.csv`]: (call) => {
      const [clock, period] = [clockOf(call), periodOf(call.query.get('period'))];
      const body = csvOf(report(clock, period, call.query.get('employee_id') ?? ''));
      return { headers: { 'content-type': 'text/csv; charset=utf-8' }, body };
    },
    [`POST ${BASE}/periods/{period}/lock`]: write((clock, { ids: { period = '' } }) => {
      if (periodOf(period) >= dateOf(clock, Date.now()).slice(0, 7)) throw refuse(409, 'period_not_over');
      if (clock.entries.some(({ start, end }) => !end && dateOf(clock, start).startsWith(period)))
        throw refuse(409, 'open_entries');
      clock.locked.add(period);
    }),
    [`POST ${BASE}/periods/{period}/unlock`]: write(
      (clock, { ids: { period = '' } }) => void clock.locked.delete(period),
    ),

    [`GET ${BASE}/employees`]: read((clock, { query }) => ({
      employees: clock.employees
        .filter(({ status }) => query.get('status') === 'all' || status === 'active')
        .map((one) => ({
          ...one,
          month_minutes: monthOf(clock, one, dateOf(clock, Date.now()).slice(0, 7)).totals.worked_minutes,
        })),
    })),
    [`POST ${BASE}/employees`]: write((clock, { body }) => {
      const employee = { ...employeeFrom(body), id: `employee-${randomUUID()}`, status: 'active' };
      clock.employees.push(employee);
      return employee;
    }),
    [`PATCH ${BASE}/employees/{employee}`]: write((clock, { ids, body }) => {
      const employee = found(clock.employees, ids.employee);
      Object.assign(employee, employeeFrom({ ...employee, ...body }), {
        status: asText(body.status) || employee.status,
      });
    }),
    [`POST ${BASE}/employees/{employee}/link`]: write((clock, { ids, body }) => {
      const { id } = found(clock.employees, ids.employee);
      if (body.rotate) {
        const recent = newLinks.filter((at) => at > Date.now() - MINUTE_MS);
        if (recent.length >= NEW_LINKS_A_MINUTE) throw refuse(429, 'rate_limited');
        newLinks.splice(0, Infinity, ...recent, Date.now());
        clock.links.delete(id);
      }
      const token = clock.links.get(id) ?? randomBytes(12).toString('base64url');
      clock.links.set(id, token);
      return { url: `${server.address}${LINKS}/${token}` };
    }),
    [`POST ${BASE}/employees/{employee}/clock`]: write((clock, { ids, body }) => {
      const at = body.at ? instantFrom(body.at, 'at') : Date.now();
      turn({ clock, employee: found(clock.employees, ids.employee) }, asText(body.action), at);
    }),

    [`POST ${BASE}/entries`]: write((clock, { body }) => {
      const { id: employee_id, site_id } = found(clock.employees, asText(body.employee_id));
      const times = timesFrom(body);
      const entry = {
        id: `entry-${randomUUID()}`,
        employee_id,
        site_id,
        inside: true,
        edited: true,
        ...times,
      };
      checkEntry(clock, entry, asText(body.reason));
      clock.entries.push(entry);
    }),
    [`PATCH ${BASE}/entries/{entry}`]: write((clock, { ids, body }) => {
      const entry = found(clock.entries, ids.entry);
      if (isLocked(clock, entry)) throw refuse(409, 'period_locked');
      const changed = { ...entry, ...timesFrom(body, entry), edited: true };
      checkEntry(clock, changed, asText(body.reason));
      Object.assign(entry, changed);
    }),
    [`POST ${BASE}/entries/{entry}/void`]: write((clock, { ids, body }) => {
      const entry = found(clock.entries, ids.entry);
      if (isLocked(clock, entry)) throw refuse(409, 'period_locked');
      if (!asText(body.reason)) throw invalid('reason');
      clock.entries.splice(clock.entries.indexOf(entry), 1);
    }),

    [`GET ${BASE}/requests`]: read((clock, { query }) => {
      const asked = <Row extends { employee_id: string; status: string }>(rows: Row[]) =>
        rows
          .filter(({ status }) => query.get('status') === 'all' || status === 'pending')
          .map((row) => ({ ...row, employee_name: found(clock.employees, row.employee_id).name }));
      return { absences: asked(clock.absences), corrections: asked(clock.corrections) };
    }),
    [`POST ${BASE}/absences`]: write((clock, { body }) => {
      const [start_date, end_date] = [asText(body.start_date), asText(body.end_date)];
      if (!isDate(start_date) || !isDate(end_date) || end_date < start_date) throw invalid('start_date');
      clock.absences.push({
        id: `absence-${randomUUID()}`,
        employee_id: found(clock.employees, asText(body.employee_id)).id,
        kind: asText(body.kind) || 'other',
        part: asText(body.part) || 'full',
        start_date,
        end_date,
        note: asText(body.note),
        status: 'approved',
        created_at: timeNow(),
      });
    }),
    [`POST ${BASE}/absences/{absence}/decide`]: write((clock, { ids, body }) => {
      decide(found(clock.absences, ids.absence), body);
    }),
    [`POST ${BASE}/corrections/{correction}/decide`]: write((clock, { ids, body }) => {
      const correction = found(clock.corrections, ids.correction);
      if (clock.locked.has(correction.work_date.slice(0, 7))) throw refuse(409, 'period_locked');
      if (decide(correction, body)) applyFix(clock, correction);
    }),

    [`GET ${BASE}/sites`]: read(({ sites }) => ({ sites })),
    [`POST ${BASE}/sites`]: write(({ sites }, { body }) => {
      sites.push({ ...siteFrom(body), id: `site-${randomUUID()}`, active: true });
    }),
    [`PATCH ${BASE}/sites/{site}`]: write(({ sites }, { ids, body }) => {
      Object.assign(found(sites, ids.site), siteFrom(body));
    }),
    [`DELETE ${BASE}/sites/{site}`]: write(({ sites }, { ids }) => {
      found(sites, ids.site).active = false;
    }),

    [`GET ${BASE}/reminders/whatsapp`]: read(whatsApp),
    [`POST ${BASE}/reminders/whatsapp/prepare`]: write((clock) => {
      clock.template = 'pending';
      // the practice WhatsApp approves the template at once, but the app learns of it only from the next answer
      const answer = whatsApp(clock);
      clock.template = 'approved';
      return answer;
    }),

    ...personalPages(
      (token) => {
        for (const clock of clocks.values())
          for (const [id, own] of clock.links)
            if (own === token && enabled) {
              const employee = clock.employees.find((one) => one.id === id && one.status === 'active');
              if (employee) return { clock, employee };
            }
        return undefined;
      },
      (who, action) => turn(who, action, Date.now()),
    ),

    'POST /control/switch-time-clock': onPress(() => controls.switchTo(!enabled)),
    'POST /control/fill-time-clock': onPress(() => controls.fill()),
    'POST /control/fail-time-clock': onPress(controls.failSecondWrite),
  };

  const section = () => html`
    <h2>Time clock</h2>
    <form method="post" action="/control/switch-time-clock">
      It is ${enabled ? 'on' : 'off'}.
      <button>Switch it ${enabled ? 'off' : 'on'}</button>
    </form>
    <form method="post" action="/control/fill-time-clock"><button>200 employees</button></form>
    <form method="post" action="/control/fail-time-clock">
      <button>Fail the second write from now</button>
    </form>
  `;

  return { routes, controls, section } satisfies Area;
}

function periodOf(period: string | null) {
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(period ?? '')) throw refuse(400, 'invalid_period');
  return period!;
}

const isDate = (text: string) => /^\d{4}-\d\d-\d\d$/.test(text);

function instantFrom(value: unknown, field: string) {
  const ms = Date.parse(asText(value));
  if (!ms) throw invalid(field);
  return ms;
}

function overview(clock: Clock) {
  const { settings, employees } = clock;
  if (!settings.exists) return { setup_done: false, employees: 0, pending_requests: 0 };
  const now = Date.now();
  const today = dateOf(clock, now);
  const active = employees.filter(({ status }) => status === 'active');
  const nameOf = (id: string) => employees.find((one) => one.id === id)?.name ?? '';
  const open = clock.entries.filter(({ end }) => !end);
  const openRow = ({ id, employee_id, start, site_id, inside }: Entry) => ({
    entry_id: id,
    employee_id,
    name: nameOf(employee_id),
    since: new Date(start).toISOString(),
    site_name: clock.sites.find((site) => site.id === site_id)?.name ?? '',
    inside,
  });
  const isToday = ({ start }: Entry) => dateOf(clock, start) === today;
  const due = ({ schedule }: Employee) => schedule[dayNumber(today)]?.start;
  const away = clock.absences.filter(
    ({ status, start_date, end_date }) => status === 'approved' && start_date <= today && today <= end_date,
  );
  const wasHere = new Set(clock.entries.filter(isToday).map(({ employee_id }) => employee_id));
  return {
    today,
    timezone: settings.timezone,
    setup_done: true,
    employees: active.length,
    pending_requests: [...clock.absences, ...clock.corrections].filter(({ status }) => status === 'pending')
      .length,
    in_now: open.filter(isToday).map(openRow),
    missing_out: open.filter((entry) => !isToday(entry)).map(openRow),
    not_in: active
      .filter(
        (one) => due(one) && !wasHere.has(one.id) && !away.some(({ employee_id }) => employee_id === one.id),
      )
      .map((one) => ({ employee_id: one.id, name: one.name, expected_start_local: due(one) })),
    late: open.filter(isToday).filter(({ employee_id, start }) => {
      const expected = due(found(employees, employee_id));
      const clockIn = hhmm(partsInZone(start - settings.late_grace_minutes * MINUTE_MS, settings.timezone));
      return expected && clockIn > expected;
    }),
    on_absence: away.map(({ employee_id, kind }) => ({ employee_id, name: nameOf(employee_id), kind })),
  };
}

function overridesOf({ ruleset, rules }: Clock['settings']) {
  const defaults = ruleSets.find(({ id }) => id === ruleset)?.params;
  return Object.fromEntries(
    Object.entries(rules).filter(
      ([key, value]) => JSON.stringify(value) !== JSON.stringify(Object(defaults)[key]),
    ),
  );
}

function saveSettings({ settings }: Clock, { body }: Call) {
  if (!isTimeZone(body.timezone)) throw invalid('timezone');
  const whole = [body.rounding_minutes, body.late_grace_minutes];
  if (whole.some((value) => value !== undefined && !(Number(value) >= 0))) throw invalid('rounding_minutes');
  Object.assign(settings, body, { exists: true });
}

function employeeFrom(body: Record<string, unknown>): Employee {
  const cents = Number(body.hourly_rate_cents ?? 0);
  const missing = [!asText(body.name).trim() && 'name', !(cents >= 0) && 'hourly_rate_cents'];
  const fields = missing.filter((field) => typeof field === 'string');
  if (fields.length) throw invalid(...fields);
  const text = (key: string) => asText(body[key]);
  return {
    id: text('id'),
    name: text('name'),
    title: text('title'),
    department: text('department'),
    phone: text('phone'),
    email: text('email'),
    employee_number: text('employee_number'),
    start_date: text('start_date'),
    language: text('language'),
    pay_type: text('pay_type') || 'hourly',
    hourly_rate_cents: cents,
    currency: text('currency') || 'USD',
    schedule: Object(body.schedule),
    site_id: text('site_id'),
    status: text('status'),
  };
}

function siteFrom(body: Record<string, unknown>) {
  const radius_m = Number(body.radius_m);
  if (!asText(body.name) || !(radius_m >= 10 && radius_m <= 10_000)) throw invalid('name', 'radius_m');
  const [lat, lng] = [body.lat, body.lng].map((value) => (typeof value === 'number' ? value : null));
  if ((lat === null) !== (lng === null) || Math.abs(lat ?? 0) > 90 || Math.abs(lng ?? 0) > 180)
    throw invalid('lat');
  return {
    name: asText(body.name),
    address: asText(body.address),
    radius_m,
    lat: lat ?? null,
    lng: lng ?? null,
  };
}

const isLocked = (clock: Clock, { start }: Pick<Entry, 'start'>) =>
  clock.locked.has(dateOf(clock, start).slice(0, 7));

function timesFrom(body: Record<string, unknown>, before?: Entry) {
  const start = body.start_at === undefined && before ? before.start : instantFrom(body.start_at, 'start_at');
  const end = body.end_at === undefined && before ? before.end : instantFrom(body.end_at, 'end_at');
  const break_minutes = Number(body.break_minutes ?? before?.break_minutes ?? 0);
  if (!Number.isInteger(break_minutes) || break_minutes < 0) throw invalid('break_minutes');
  return { start, end, break_minutes };
}

function checkEntry(clock: Clock, { id, employee_id, start, end }: Entry, reason: string) {
  if (!reason) throw invalid('reason');
  if (isLocked(clock, { start })) throw refuse(409, 'period_locked');
  if (Math.max(start, end ?? 0) > Date.now()) throw refuse(400, 'time_in_future');
  if (end && end <= start) throw invalid('end_at');
  // a shift without an end counts as the longest one allowed: somebody forgot to clock out
  const longest = clock.settings.reminders.forgot_out.max_shift_hours * HOUR_MS;
  const overlaps = clock.entries.some(
    (one) =>
      one.id !== id &&
      one.employee_id === employee_id &&
      one.start < (end ?? Infinity) &&
      start < (one.end ?? one.start + longest),
  );
  if (overlaps) throw refuse(409, 'entry_overlap');
}

function turn({ clock, employee }: { clock: Clock; employee: Employee }, action: string, at: number) {
  const open = clock.entries.find(({ employee_id, end }) => employee_id === employee.id && !end);
  if (at > Date.now() + MINUTE_MS) throw refuse(400, 'time_in_future');
  if (action === 'in') {
    if (open) throw refuse(409, 'already_in');
    const { id: employee_id, site_id } = employee;
    const entry = {
      id: `entry-${randomUUID()}`,
      employee_id,
      site_id,
      start: at,
      break_minutes: 0,
      inside: true,
    };
    clock.entries.push(entry);
    return;
  }
  if (!open) throw refuse(409, 'not_in');
  if (isLocked(clock, open)) throw refuse(409, 'period_locked');
  if (at <= open.start) throw invalid('at');
  const overlaps = clock.entries.some(
    ({ employee_id, start }) => employee_id === employee.id && start > open.start && start < at,
  );
  if (overlaps) throw refuse(409, 'entry_overlap');
  open.end = at;
}

/** Approves or rejects an employee's request, as the owner has decided. Returns whether it was approved. */
function decide(request: { status: string }, { decision }: Record<string, unknown>) {
  if (request.status !== 'pending') throw refuse(409, 'already_decided');
  if (decision !== 'approve' && decision !== 'reject') throw invalid('decision');
  request.status = decision === 'approve' ? 'approved' : 'rejected';
  return decision === 'approve';
}

function applyFix(
  clock: Clock,
  { employee_id, work_date, start_time, end_time }: Clock['corrections'][number],
) {
  const at = (date: string, time: string) =>
    fromLocalInput(`${date}T${time}`, clock.settings.timezone)?.getTime();
  const entry = clock.entries.find(
    (one) => one.employee_id === employee_id && dateOf(clock, one.start) === work_date,
  );
  const start = at(work_date, start_time) ?? entry?.start;
  const end = at(end_time > start_time ? work_date : plusDays(work_date, 1), end_time) ?? entry?.end;
  if (!start || !end) return;
  if (entry) Object.assign(entry, { start, end, edited: true });
  else {
    const { site_id } = found(clock.employees, employee_id);
    const id = `entry-${randomUUID()}`;
    clock.entries.push({
      id,
      employee_id,
      site_id,
      start,
      end,
      break_minutes: 0,
      inside: true,
      edited: true,
    });
  }
}

const whatsApp = ({ settings, template }: Clock) => ({
  connected: settings.exists,
  sender_display: settings.exists ? '+972501112222' : '',
  template_status: template,
});

function csvOf({ employees }: ReturnType<typeof report>) {
  const rates = [...new Set(employees.flatMap(({ totals }) => Object.keys(totals.buckets)))].sort(
    (one, other) => Number(one) - Number(other),
  );
  const clockText = (minutes = 0) => `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
  const rows = employees.map(({ name, currency, totals }) => [
    name,
    totals.days_worked,
    clockText(totals.worked_minutes),
    ...rates.map((rate) => clockText(totals.buckets[rate])),
    (totals.estimated_pay_cents / 100).toFixed(2),
    currency,
  ]);
  const head = ['Name', 'Days', 'Total', ...rates.map((rate) => `${Number(rate) * 100}%`), 'Pay', 'Currency'];
  return [head, ...rows]
    .map((cells) => cells.map((cell) => `"${String(cell).replaceAll('"', '""')}"`).join(','))
    .join('\r\n');
}
