// A bakery in Jerusalem with twelve employees and three months of shifts, all relative to today.
import { HOUR_MS, MINUTE_MS } from '../../app/src/shared/durations.ts';
import { dayKey, fromLocalInput, hhmm, partsInZone } from '../../app/src/shared/zoned-time.ts';
import { dateOf, dayNumber, plusDays, type Clock, type Employee, type Entry } from './records.ts';
import { ruleSets } from './rule-sets.ts';

const ZONE = 'Asia/Jerusalem';

const ruleSet = (id: string) => ruleSets.find((one) => one.id === id)!;

export const noClock = (): Clock => ({
  settings: {
    exists: false,
    business_name: '',
    timezone: 'UTC',
    language: 'en',
    ruleset: 'generic',
    rules: ruleSet('generic').params,
    rounding_minutes: 0,
    late_grace_minutes: 10,
    location_policy: 'record',
    reminders: {
      forgot_out: { enabled: true, after_minutes: 30, max_shift_hours: 12 },
      notify_owner: true,
    },
  },
  employees: [],
  entries: [],
  absences: [],
  corrections: [],
  sites: [],
  locked: new Set(),
  links: new Map(),
  template: 'missing',
});

type Person = [
  name: string,
  title: string,
  phone: string,
  cents: number,
  shift: string,
  more?: Partial<Employee>,
];

const people: Person[] = [
  ['נועה כהן', 'מנהלת משמרת', '+972501234567', 6200, '07:00-15:00'],
  ['יוסי מזרחי', 'אופה', '+972521112233', 5200, '05:00-13:00'],
  ['Amira Haddad', 'Pastry chef', '+972549876543', 5800, '06:00-15:30'],
  ['דוד פרץ', 'שומר לילה', '+97226251234', 4600, '22:00-06:00'],
  ['Lena Fischer', 'Online shop', '+12125550100', 2800, '09:00-17:00', { currency: 'USD' }],
  ['מאיה לוי', 'קופאית', '+972507654321', 4200, '08:00-16:00'],
  ['Omar Nasser', 'Driver', '+972533334444', 4500, '07:30-16:00'],
  ['תמר אברהם', 'קופאית', '+972505556666', 4200, '12:00-20:00'],
  [
    'Grace Okafor',
    'Bookkeeping',
    '+442079460123',
    0,
    '09:00-15:00',
    { currency: 'USD', pay_type: 'monthly' },
  ],
  ['איתי שפירא', 'אופה', '+972528889999', 5000, '05:00-13:30'],
  ['Daniel Weiss', 'Kitchen help', '+972541212121', 3900, '08:00-14:00'],
  ['רותי ביטון', 'מארחת', '+972507070707', 4000, '09:00-15:00', { status: 'inactive' }],
];

export function readyClock(): Clock {
  const now = Date.now();
  const clock = noClock();
  const [israel, today] = [ruleSet('il6'), dayKey(partsInZone(now, ZONE))];
  Object.assign(clock.settings, {
    exists: true,
    business_name: 'מאפיית לוי',
    timezone: ZONE,
    language: 'he',
    ruleset: israel.id,
    rules: israel.params,
  });
  const site = (id: string, name: string, address: string, lat: number, lng: number) => ({
    id,
    name,
    address,
    radius_m: 150,
    lat,
    lng,
    active: true,
  });
  clock.sites = [
    site('site-1', 'המאפייה', 'רחוב יפו 97, ירושלים', 31.785, 35.2124),
    site('site-2', 'Market stall', 'Mahane Yehuda 12, Jerusalem', 31.7857, 35.2119),
    site('site-3', 'מחסן', '', 31.7512, 35.2105),
  ];
  clock.employees = people.map(([name, title, phone, cents, shift, more], at): Employee => {
    const [start = '', end = ''] = shift.split('-');
    // today is always a working day, whatever its weekday
    const days = new Set([6, 0, 1, 2, 3, 4, dayNumber(today)]);
    return {
      id: `employee-${at + 1}`,
      name,
      title,
      department: '',
      phone,
      email: '',
      employee_number: String(100 + at),
      start_date: '2024-03-01',
      language: '',
      pay_type: 'hourly',
      hourly_rate_cents: cents,
      currency: 'ILS',
      schedule: Object.fromEntries([...days].map((day) => [day, { start, end }])),
      site_id: at < 4 ? 'site-1' : '',
      status: 'active',
      ...more,
    };
  });

  const months = [0, 1, 2].map((back) => {
    const date = new Date(`${today.slice(0, 7)}-15`);
    date.setUTCMonth(date.getUTCMonth() - back);
    return date.toISOString().slice(0, 7);
  });
  for (const [at, employee] of clock.employees.entries())
    for (let date = `${months[2]}-01`; date < today; date = plusDays(date, 1)) {
      if (dayNumber(date) === 5 || (dayNumber(date) + at) % 6 === 4) continue;
      addShift(clock, employee, date, (at * 7 + Number(date.slice(-2)) * 13) % 23);
    }
  clock.locked.add(months[2]!);

  const lastOf = (id: string, month: string) =>
    clock.entries.findLast((one) => one.employee_id === id && dateOf(clock, one.start).startsWith(month));
  const forgotten = lastOf('employee-7', months[1]!);
  if (forgotten) forgotten.end = undefined;
  addToday(clock, today, now);
  addRequests(clock, today, now);
  return clock;
}

let made = 0;

const instantOf = (date: string, time: string, zone: string) =>
  fromLocalInput(`${date}T${time}`, zone)!.getTime();

function addShift(clock: Clock, employee: Employee, date: string, late = 0): Entry {
  const { start, end } = Object.values(employee.schedule)[0] ?? { start: '09:00', end: '17:00' };
  const zone = clock.settings.timezone;
  const entry = {
    id: `entry-${++made}`,
    employee_id: employee.id,
    start: instantOf(date, start, zone) + (late - 5) * MINUTE_MS,
    end: instantOf(end > start ? date : plusDays(date, 1), end, zone) + late * 2 * MINUTE_MS,
    break_minutes: late % 3 ? 30 : 0,
    site_id: employee.site_id,
    inside: true,
  };
  clock.entries.push(entry);
  return entry;
}

/** Three employees are at work, one of them late and one off site; two have forgotten to clock out. */
function addToday(clock: Clock, today: string, now: number) {
  const dayBegan = instantOf(today, '00:00', clock.settings.timezone);
  const clockIn = (at: number, start: number, more: Partial<Entry> = {}) => {
    const employee = clock.employees[at]!;
    const due = hhmm(partsInZone(start + MINUTE_MS, clock.settings.timezone));
    if (start >= dayBegan) employee.schedule[dayNumber(today)] = { start: due, end: '23:59' };
    clock.entries.push({
      id: `entry-${++made}`,
      employee_id: employee.id,
      start,
      break_minutes: 0,
      site_id: employee.site_id || 'site-1',
      inside: true,
      ...more,
    });
    return employee;
  };
  const earlier = (minutes: number) => Math.max(dayBegan, now - minutes * MINUTE_MS);
  clockIn(0, earlier(200));
  clockIn(1, earlier(95), { site_id: 'site-2', inside: false });
  const late = clockIn(2, earlier(30));
  late.schedule[dayNumber(today)] = { start: '00:00', end: '08:00' };
  clock.settings.late_grace_minutes = 0;

  const yesterday = plusDays(today, -1);
  for (const at of [5, 9]) {
    const { id } = clock.employees[at]!;
    clock.entries = clock.entries.filter(
      ({ employee_id, start }) => employee_id !== id || dateOf(clock, start) !== yesterday,
    );
    clockIn(at, instantOf(yesterday, at === 5 ? '08:02' : '05:01', clock.settings.timezone));
  }
}

function addRequests(clock: Clock, today: string, now: number) {
  const asked = (hours: number) => new Date(now - hours * HOUR_MS).toISOString().slice(0, -1);
  const absence = (
    at: number,
    kind: string,
    from: number,
    to: number,
    status: string,
    note = '',
    part = 'full',
  ) =>
    clock.absences.push({
      id: `absence-${clock.absences.length + 1}`,
      employee_id: `employee-${at}`,
      kind,
      part,
      start_date: plusDays(today, from),
      end_date: plusDays(today, to),
      note,
      status,
      created_at: asked(clock.absences.length * 9 + 2),
    });
  absence(3, 'vacation', 8, 12, 'pending', 'A week with my parents');
  absence(6, 'sick', 1, 1, 'pending', 'בדיקה אצל הרופא', 'half');
  absence(8, 'vacation', -1, 2, 'approved', 'טיול בצפון');
  absence(4, 'reserve', -20, -16, 'approved');
  absence(7, 'unpaid', 3, 3, 'rejected', 'Moving house');
  absence(11, 'other', 5, 5, 'cancelled');
  const fix = (at: number, days: number, start: string, end: string, status: string, reason: string) =>
    clock.corrections.push({
      id: `correction-${clock.corrections.length + 1}`,
      employee_id: `employee-${at}`,
      work_date: plusDays(today, days),
      start_time: start,
      end_time: end,
      reason,
      status,
      created_at: asked(clock.corrections.length * 7 + 5),
    });
  fix(11, -2, '08:00', '14:30', 'pending', 'Forgot to clock out');
  fix(1, -3, '07:00', '', 'approved', 'השעון לא עבד');
}

/** Adds employees up to `count`, each with a month of shifts, for long lists. */
export function fillClock(clock: Clock, count: number) {
  const today = dateOf(clock, Date.now());
  const [first] = clock.employees;
  if (!first) return;
  for (let at = clock.employees.length; at < count; at++) {
    const employee = {
      ...structuredClone(first),
      id: `employee-${at + 1}`,
      name: `${at % 2 ? 'Worker' : 'עובד'} ${at + 1}`,
    };
    clock.employees.push(employee);
    for (let date = `${today.slice(0, 7)}-01`; date < today; date = plusDays(date, 1))
      if (dayNumber(date) !== 5) addShift(clock, employee, date, at % 20);
  }
}
