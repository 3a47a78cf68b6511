// The simulator, in which the owner types with a phone agent that follows its saved draft. Also returns any stored
// conversation for review.
import type { Ground } from '../ground.ts';
import { asText, found, refuse, type Routes } from '../server/routes.ts';
import { openCapabilities } from './capability-store.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import type { Run } from './records.ts';
import { beginRun, speak } from './runs.ts';

export function simulatorRoutes({ shared }: Ground, { read, write, ofProfile }: RouteHelpers): Routes {
  const { serve } = shared(openCapabilities);
  return {
    [`POST ${BASE}/profiles/{profile}/simulate`]: write(
      ofProfile((profile, work, { body }) => {
        expectVersion(profile.version, body.version);
        if (!profile.enabled) throw refuse(409, 'agent_paused');
        return runRecord(beginRun(work, profile, { mode: 'simulation' }));
      }),
    ),
    [`POST ${BASE}/runs/{run}/turn`]: write((work, { ids, body }) => {
      const run = found(work.runs, ids.run);
      const requestId = asText(body.request_id);
      const isRepeated = run.events.some(({ request_id }) => request_id === requestId);
      if (run.mode !== 'simulation') throw refuse(409, 'not_a_simulation');
      if (!isRepeated) expectVersion(run.events.length, body.version);
      const { version, result } = speak(work, run, { message: asText(body.message), requestId, serve });
      return { version, ...result };
    }),
    [`GET ${BASE}/runs/{run}`]: read(({ runs }, { ids }) => runRecord(found(runs, ids.run))),
  };
}

const runRecord = ({ owner: _, ...run }: Run) => ({
  ...run,
  version: run.events.length,
});
