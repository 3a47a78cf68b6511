// Builds of apps: each runs for some seconds, whether or not anybody listens, and keeps its events. Words of the request
// steer it: "fail", "slowly", "another app", and "in small pieces" for 200 pieces a second.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Accounts } from '../accounts/accounts.ts';
import { bringBack, saveVersion, type Contents, type Version } from '../apps/app-contents.ts';
import type { App, AppStore } from '../apps/app-store.ts';
import type { openAppContents } from '../apps/contents-store.ts';
import { component, homePage, sheet, table, type Palette } from '../apps/ready-contents.ts';
import { makeBell } from '../server/bell.ts';
import { asText, businessOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';

interface Job {
  id: string;
  app: App;
  status: 'running' | 'completed' | 'failed' | 'cancelled';
  events: unknown[];
  /** Rings at each event, and at the end. */
  news: ReturnType<typeof makeBell>;
  before: Pick<Version, 'files' | 'messages'>;
  /** Talk saves none. */
  version?: Version;
}

interface Build {
  prompt: string;
  isTalk: boolean;
  palette: Palette;
}

const STEP_MS = 90;

export function buildJobs(
  accounts: Accounts,
  store: AppStore,
  apps: ReturnType<typeof openAppContents>,
  openApp: (call: Call) => App,
) {
  /** By the request that asked for each: one that comes twice is applied once. */
  const byRequest = new Map<string, Job>();
  const jobs = new Map<string, Job>();
  let cutAfter = 0;
  let losesStart = false;

  const runningIn = (app: App) =>
    [...jobs.values()].find((job) => job.app === app && job.status === 'running');

  function appFor(call: Call, prompt: string): App {
    const given = call.headers['x-app-id']?.toString() ?? '';
    if (store.allApps().some(({ id }) => id === given)) return openApp(call);
    const { id: owner_id } = accounts.accountOf(call);
    const app: App = {
      id: /another app/i.test(prompt) ? `app_${randomUUID().slice(0, 8)}` : given,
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
      if (runningIn(app)) throw new Refusal(409, 'A build of this app is already running.');
      const contents = apps.of(app);
      const isTalk = !!body.discuss_only;
      job = {
        id: `job_${randomUUID().slice(0, 8)}`,
        app,
        status: 'running',
        events: [],
        news: makeBell(),
        before: { files: new Map(contents.files), messages: [...contents.messages] },
        version: isTalk ? undefined : saveVersion(contents, ''),
      };
      jobs.set(job.id, job);
      byRequest.set(request, job);
      contents.messages.push({
        role: 'user',
        content: `${prompt}\n\n[viewport: desktop]`,
        display_prompt: prompt,
      });
      void run(job, contents, { prompt, isTalk, palette: Object(body.design_palette) as Palette });
    }
    const answer = { job_id: job.id, app_id: job.app.id };
    if (!losesStart) return { body: answer };
    losesStart = false;
    return { pieces: [], afterwards: 'cut' as const };
  }

  async function run(job: Job, contents: Contents, build: Build) {
    for (const { event, ms = STEP_MS, effect } of stepsOf(build, contents)) {
      await pause(ms, undefined, { ref: false });
      if (job.status !== 'running') return;
      effect?.();
      const { type, text } = event;
      if (type === 'done') {
        contents.messages.push({ role: 'assistant', content: text ?? '' });
        if (job.version) job.version.summary = text ?? '';
      }
      if (type === 'done' || type === 'error') job.status = type === 'done' ? 'completed' : 'failed';
      job.events.push(type === 'done' ? { type } : event);
      job.news.ring();
    }
  }

  /** Of the app that the call names, as every other job is somebody else's. */
  function jobOf(call: Call): Job {
    accounts.accountOf(call);
    const job = jobs.get(call.ids.job ?? '');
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
      const job = app && runningIn(openApp(call));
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
      /** Each stream ends early, as one that breaks; 0 lets them run. */
      cutStreamsAfter: (events: number) => void (cutAfter = events),
      /** The build starts, and nobody is told. */
      loseNextStart: () => void (losesStart = true),
    },
    end() {
      for (const job of jobs.values()) if (job.status === 'running') job.status = 'cancelled';
    },
  };
}

interface Step {
  event: { type: string; text?: string; file?: string; message?: string };
  ms?: number;
  effect?(): void;
}

function* stepsOf({ prompt, isTalk, palette }: Build, { files }: Contents): Generator<Step> {
  const inPieces = /in small pieces/i.test(prompt);
  const isSlow = /slowly/i.test(prompt);
  const ms = inPieces ? 4 : isSlow ? STEP_MS * 10 : STEP_MS;
  const say = function* (text: string): Generator<Step> {
    for (const piece of text.match(/\S+\s*/g) ?? []) yield { event: { type: 'chat', text: piece }, ms };
  };
  yield { event: { type: 'phase', text: isTalk ? 'Thinking about it' : 'Planning the pages' } };

  const wish = prompt.replace(/[<>{}]/g, '');
  const answer = isTalk
    ? `I would begin with **${wish}**. Nothing in the app has changed.`
    : `**${wish}** is on the start page now.\n\n- Customers see it first\n- Your colors are the same`;
  yield* say(answer);
  if (inPieces)
    for (let round = 0; round < 150; round++)
      yield* say('\n\nEach page gets its own heading, its own line and a way back to the start, as before.');
  if (/\bfail\b/i.test(prompt))
    return yield { event: { type: 'error', message: 'The builder ran out of room for this app.' } };

  if (!isTalk) {
    yield { event: { type: 'phase', text: 'Writing the files' } };
    for (const [path, content] of Object.entries(writtenFiles(wish, files, palette)))
      yield {
        event: { type: 'tool_action', file: path },
        ms: ms * 4,
        effect: () => void files.set(path, content),
      };
  }
  yield { event: { type: 'done', text: answer } };
}

/** A first build writes an app, a later one adds to its start page. */
function writtenFiles(wish: string, files: Contents['files'], palette: Palette): Record<string, string> {
  const home = files.get('pages/Home.jsx');
  if (home)
    return {
      'pages/Home.jsx': home.replace('    </main>', `      <section><p>${wish}</p></section>\n    </main>`),
    };
  return {
    'styles.css': sheet(palette),
    'Layout.jsx': component('Layout', '<div className="page" />'),
    'components/Header.jsx': component('Header', `<header>${wish}</header>`),
    'entities/Request.json': table('Request', ['name', 'email']),
    'pages/Home.jsx': homePage(wish, 'Made with the app builder.'),
  };
}
