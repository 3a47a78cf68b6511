import { route, type Route } from '../../../shared/platform-path.ts';
import { isAsSent, orFound } from '../../shared/unanswered.ts';
import {
  readEmployee,
  readEmployees,
  readOverview,
  readReport,
  readRequests,
  readRuleSets,
  readSettings,
  readSites,
  readWhatsApp,
  type TimeClockRequestRow,
  type WhatsAppReminderStatus,
} from './records.ts';
import { listOf, send, timeClockRequest } from './request.ts';

const read = timeClockRequest;
const post = (path: Route, body?: object) => read(path, { method: 'POST', body });
const set = (path: Route, body?: object) => read(path, { method: 'SET', body });

/** Adds a record to the list called `name`. If no answer came, the list shows whether it was added. */
const add = (path: Route, body: object, name: string, list = path) =>
  orFound(
    path,
    () => post(path, body),
    async () => listOf(await read(list), name).find((one) => isAsSent(one, body)),
  );

const linkPath = (employeeId: string) => route`/api/time-clock/employees/${employeeId}/link`;
const linkOf = async (employeeId: string, how: Parameters<typeof read>[1]) =>
  String(Object(await read(linkPath(employeeId), how)).url ?? '');

export const timeClock = {
  overview: async () => readOverview(await read(route`/api/time-clock/overview`)),
  settings: async () => readSettings(await read(route`/api/time-clock/settings`)),
  saveSettings: (body: object) => read(route`/api/time-clock/settings`, { method: 'PUT', body }),
  ruleSets: async () => readRuleSets(await read(route`/api/time-clock/rulesets`)),

  employees: async (status: 'active' | 'all') =>
    readEmployees(await read(route`/api/time-clock/employees?status=${status}`)),
  addEmployee: async (body: object) =>
    readEmployee(await add(route`/api/time-clock/employees`, body, 'employees')),
  changeEmployee: (id: string, body: object) =>
    read(route`/api/time-clock/employees/${id}`, { method: 'PATCH', body }),
  /** The address under which an employee clocks in. */
  personalLink: (id: string) => linkOf(id, { method: 'ASK', body: { rotate: false } }),
  /** Replaces the `old` link. If no answer came, a different address shows that a new one was made. */
  newPersonalLink: (id: string, old: string) =>
    orFound(
      linkPath(id),
      () => linkOf(id, { method: 'SET', body: { rotate: true } }),
      async () => {
        const current = await timeClock.personalLink(id);
        return current && current !== old ? current : undefined;
      },
    ),
  clockOut: (employeeId: string, at: string) =>
    post(route`/api/time-clock/employees/${employeeId}/clock`, { action: 'out', at }),

  /** The days of a month are only read for a single employee. */
  report: async (period: string, employeeId: string) =>
    readReport(
      await read(route`/api/time-clock/report?period=${period}&employee_id=${employeeId || undefined}`, {
        omit: employeeId ? undefined : 'days',
      }),
    ),
  reportCsv: async (period: string, employeeId: string) =>
    (
      await send(route`/api/time-clock/report.csv?period=${period}&employee_id=${employeeId || undefined}`)
    ).text(),
  lockMonth: (period: string) => set(route`/api/time-clock/periods/${period}/lock`),
  unlockMonth: (period: string) => set(route`/api/time-clock/periods/${period}/unlock`),
  addEntry: (body: object) => post(route`/api/time-clock/entries`, body),
  changeEntry: (id: string, body: object) =>
    read(route`/api/time-clock/entries/${id}`, { method: 'PATCH', body }),
  removeEntry: (id: string, body: object) => set(route`/api/time-clock/entries/${id}/void`, body),

  requests: async (status: 'pending' | 'all') =>
    readRequests(await read(route`/api/time-clock/requests?status=${status}`)),
  decide: ({ type, id }: Pick<TimeClockRequestRow, 'type' | 'id'>, decision: 'approve' | 'reject') =>
    type === 'absences'
      ? post(route`/api/time-clock/absences/${id}/decide`, { decision })
      : post(route`/api/time-clock/corrections/${id}/decide`, { decision }),
  addAbsence: (body: object) =>
    add(route`/api/time-clock/absences`, body, 'absences', route`/api/time-clock/requests?status=all`),

  sites: async () => readSites(await read(route`/api/time-clock/sites`)),
  addSite: (body: object) => add(route`/api/time-clock/sites`, body, 'sites'),
  changeSite: (id: string, body: object) =>
    read(route`/api/time-clock/sites/${id}`, { method: 'PATCH', body }),
  removeSite: (id: string) => read(route`/api/time-clock/sites/${id}`, { method: 'DELETE' }),

  whatsApp: async (): Promise<WhatsAppReminderStatus> =>
    readWhatsApp(await read(route`/api/time-clock/reminders/whatsapp`)),
  prepareWhatsApp: async (): Promise<WhatsAppReminderStatus | undefined> => {
    const answer = await set(route`/api/time-clock/reminders/whatsapp/prepare`);
    return answer ? readWhatsApp(answer) : undefined;
  },
};
