// Builds of apps. The areas of the practice platform (`areas.ts`) start them by `shared(openBuilds)`. Each takes some
// seconds and stores its events, even if nobody follows it. Words in the request control it: "fail", "slowly", and "in
// small pieces" for 200 pieces a second.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { saveVersion, type Contents, type Version } from '../apps/app-contents.ts';
import type { App } from '../apps/app-store.ts';
import { component, homePage, sheet, table, type Palette } from '../apps/ready-contents.ts';
import { makeBell } from '../server/bell.ts';

export interface Job {
  id: string;
  app: App;
  status: 'running' | 'completed' | 'failed' | 'cancelled';
  events: { type: string; text?: string; file?: string; message?: string; file_count?: number }[];
  /** Wakes the requests that follow the build, at each event and at the end. */
  news: ReturnType<typeof makeBell>;
  before: Pick<Version, 'files' | 'messages'>;
  /** Missing for a build that only answered and changed nothing. */
  version?: Version;
}

interface Build {
  prompt: string;
  isTalk: boolean;
  palette: Palette;
}

const STEP_MS = 90;

export function openBuilds() {
  const jobs = new Map<string, Job>();

  function begin(app: App, contents: Contents, build: Build): Job {
    const job: Job = {
      id: `job_${randomUUID().slice(0, 8)}`,
      app,
      status: 'running',
      events: [],
      news: makeBell(),
      before: { files: new Map(contents.files), messages: [...contents.messages] },
      version: build.isTalk ? undefined : saveVersion(contents, ''),
    };
    jobs.set(job.id, job);
    contents.messages.push({
      role: 'user',
      content: `${build.prompt}\n\n[viewport: desktop]`,
      display_prompt: build.prompt,
    });
    void run(job, contents, build);
    return job;
  }

  async function run(job: Job, contents: Contents, build: Build) {
    let written = 0;
    for (const { event, ms = STEP_MS, effect } of stepsOf(build, contents)) {
      await pause(ms, undefined, { ref: false });
      if (job.status !== 'running') return;
      effect?.();
      const { type, text } = event;
      written += Number(type === 'tool_action');
      if (type === 'done') {
        contents.messages.push({ role: 'assistant', content: text ?? '' });
        if (job.version) job.version.summary = text ?? '';
      }
      if (type === 'done' || type === 'error') job.status = type === 'done' ? 'completed' : 'failed';
      job.events.push(type === 'done' ? { type, file_count: written } : event);
      job.news.ring();
    }
  }

  return {
    begin,
    find: (id = '') => jobs.get(id),
    runningIn: (app: App) => [...jobs.values()].find((job) => job.app === app && job.status === 'running'),
    end() {
      for (const job of jobs.values()) if (job.status === 'running') job.status = 'cancelled';
    },
  };
}

interface Step {
  event: { type: string; text?: string; file?: string; message?: string; file_count?: number };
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

/** The first build creates an app, later ones add to its start page. */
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
