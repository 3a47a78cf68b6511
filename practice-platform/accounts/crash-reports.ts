// Crash reports that owners send. The hosted platform keeps them for its developers; this one only counts them.
import { Refusal, type Routes } from '../server/routes.ts';
import type { Accounts } from './accounts.ts';

export function crashReports({ accountOf }: Accounts): Routes {
  let received = 0;
  return {
    'POST /api/desktop/crash-reports': (call) => {
      accountOf(call);
      const { entries } = call.body;
      if (!Array.isArray(entries) || !entries.length) throw new Refusal(422, 'A report needs entries');
      return { body: { id: `report-${++received}`, entries: entries.length } };
    },
  };
}
