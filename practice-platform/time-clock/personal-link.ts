// The page of an employee's personal link, to clock in and out.
import { html, onPress, page } from '../server/page.ts';
import type { Routes } from '../server/routes.ts';
import type { Clock, Employee } from './records.ts';

export const LINKS = '/practice/clock';

interface Found {
  clock: Clock;
  employee: Employee;
}

/** `find` returns undefined for a link that was replaced. */
export function personalPages(
  find: (token: string) => Found | undefined,
  turn: (found: Found, action: string) => void,
): Routes {
  const path = `${LINKS}/{token}`;
  return {
    [`GET ${path}`]: ({ ids: { token = '' } }) => {
      const found = find(token);
      if (!found) return { ...page('Time clock', html`<p>This link no longer works.</p>`), status: 404 };
      const isIn = found.clock.entries.some(
        ({ employee_id, end }) => employee_id === found.employee.id && !end,
      );
      const form = html`<p>You are clocked ${isIn ? 'in' : 'out'}.</p>
        <form method="post">
          <input type="hidden" name="token" value="${token}" />
          <button name="action" value="${isIn ? 'out' : 'in'}">Clock ${isIn ? 'out' : 'in'}</button>
        </form>`;
      return page(found.employee.name, form);
    },
    [`POST ${path}`]: onPress(({ token = '', action = '' }) => {
      const found = find(token);
      if (found) turn(found, action);
      return `${LINKS}/${token}`;
    }),
  };
}
