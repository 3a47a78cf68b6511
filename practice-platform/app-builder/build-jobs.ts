// Builds started from the app builder. If the request for a new app contains "another app", the app gets another id
// than the one in the call.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { bringBack } from '../apps/app-contents.ts';
import type { App, AppStore } from '../apps/app-store.ts';
import type { openAppContents } from '../apps/contents-store.ts';
import type { Palette } from '../apps/ready-contents.ts';
import { asText, businessOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import type { Job, openBuilds } from './builds.ts';

export function buildJobs(
  accounts: Accounts,
  store: AppStore,
  apps: ReturnType<typeof openAppContents>,
  builds: ReturnType<typeof openBuilds>,
  openApp: (call: Call) => App,
) {
  /** Builds by the id of their request, so that a repeated request starts no second build. */
  const byRequest = new Map<string, Job>();
  let cutAfter = 0;
  let losesStart = false;

  function appFor(call: Call, prompt: string): App {
    const given = call.headers['x-app-id']?.toString() ?? '';
    if (store.allApps().some(({ id }) => id === given)) return openApp(call);
    const { id: owner_id } = accounts.accountOf(call);
    const app: App = {
      id: given === 'local' || /another app/i.test(prompt) ? `app_${randomUUID().slice(0, 8)}` : given,
      name: prompt.split(/\s+/).slice(0, 4).join(' ').slice(0, 40),
      tagline: prompt.slice(0, 120),
      published: false,
      access_role: 'owner',
      owner_id,
      updated_date: timeNow(),
    };
    store.appsOf(owner_id, businessOf(call.headers)).unshift(app);
    apps.begin(app);
    return app;
  }

  function start(call: Call) {
    accounts.accountOf(call);
    const { body } = call;
    const prompt = asText(body.prompt);
    if (!prompt) throw new Refusal(422, 'A request is needed.');
    const request = call.headers['x-generation-request-id']?.toString() ?? randomUUID();
    let job = byRequest.get(request);
    if (!job) {
      const app = appFor(call, prompt);
      if (builds.runningIn(app)) throw new Refusal(409, 'A build of this app is already running.');
      job = builds.begin(app, apps.of(app), {
        prompt,
        isTalk: !!body.discuss_only,
        palette: Object(body.design_palette) as Palette,
      });
      byRequest.set(request, job);
    }
    const answer = { job_id: job.id, app_id: job.app.id };
    if (!losesStart) return { body: answer };
    losesStart = false;
    return { pieces: [], afterwards: 'cut' as const };
  }

  function jobOf(call: Call): Job {
    accounts.accountOf(call);
    const job = builds.find(call.ids.job);
    if (!job) throw new Refusal(404, 'Job not found');
    return job;
  }

  async function* eventsOf(job: Job, after: number, gone: AbortSignal) {
    for (let at = after, told = 0; !gone.aborted;) {
      if (at < job.events.length) {
        yield job.events[at++];
        if (++told === cutAfter) return;
      } else if (job.status !== 'running') {
        if (job.status !== 'cancelled') yield '[DONE]';
        return;
      } else await job.news.heard(20_000, gone);
    }
  }

  const routes: Routes = {
    'POST /api/generate/start-job': start,
    'GET /api/generate/job/{job}/stream': (call) => ({
      events: eventsOf(jobOf(call), Number(call.query.get('after')), call.gone),
    }),
    'GET /api/generate/job/{job}/status': (call) => ({ body: { status: jobOf(call).status } }),
    'POST /api/generate/job/{job}/cancel': (call) => {
      const job = jobOf(call);
      if (job.status !== 'running') throw new Refusal(409, 'This build has already ended.');
      job.status = 'cancelled';
      bringBack(apps.of(job.app), job.before);
      job.news.ring();
      return { body: { cancelled: true } };
    },
    'GET /api/generate/active-job': (call) => {
      accounts.accountOf(call);
      const app = store.allApps().find(({ id }) => id === call.headers['x-app-id']);
      const job = app && builds.runningIn(openApp(call));
      return { body: job ? { job_id: job.id } : {} };
    },
    'GET /api/session': (call) => {
      const limit = Number(call.query.get('limit')) || 80;
      return { body: { messages: apps.of(openApp(call)).messages.slice(-limit) } };
    },
  };

  return {
    routes,
    controls: {
      /** From now on each event stream breaks after this many events; 0 stops that. */
      cutStreamsAfter: (events: number) => void (cutAfter = events),
      /** The next build starts, but its answer is lost. */
      loseNextStart: () => void (losesStart = true),
    },
    end: builds.end,
  };
}
