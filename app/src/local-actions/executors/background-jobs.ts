/** Commands that continue after their action. An agent reads and stops only its own; the owner can stop any. */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { news } from '../../foundation/event-hub.ts';
import { asCount, textOrJson } from '../../foundation/outside-values.ts';
import { startCommandLine } from '../../foundation/process-tree.ts';
import { catchUp } from '../../owner-files/step-watch.ts';
import type { BackgroundCommand } from '../../shared/records/action.ts';
import { raise } from '../action-events.ts';
import { forgetOldJobs } from '../ended-jobs.ts';
import type { ActionResult, Asked, KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { endOf, lastsUntil } from '../running-children.ts';
import { untilNews } from '../until-news.ts';
import { lastOf, OUTPUT_CAP } from './command-result.ts';

interface Job {
  id: string;
  command: string;
  cwd: string;
  action: OutboxAction;
  /** The latest output of stdout and stderr, in order of arrival. */
  output: string;
  /** How many characters the command has printed in all. The agent's `from` and our `next_from` count the same way. */
  seen: number;
  startedAt: number;
  end?: { at: number; exitCode: number };
  stopped: boolean;
  /** Raised at new output and at the command's end. */
  changed: ReturnType<typeof news<[]>>;
  killTree(): void;
}

const MOST_RUNNING = 8;
const OUTPUT_HELD = 400_000;
const OUTPUT_LISTED = 8000;
const WAIT_SECONDS = { usual: 0, least: 0, most: 60 };
const FIRST_OUTPUT_MS = 2000;
/** After new output, wait this long for more, because output comes in bursts. */
const BURST_MS = 120;
const STOP_MS = 4000;

/** The background jobs, in the order of their start. */
const jobs = new Map<string, Job>();

export const commandOutput: KindRow = {
  subject: commandOf,
  async execute({ action, signal }) {
    const { from, wait_seconds } = action.payload;
    const position = textOrJson(from) ? Math.floor(Number(textOrJson(from)) || 0) : undefined;
    return readJob(jobOf(action), position, asCount(wait_seconds, WAIT_SECONDS) * 1000, signal);
  },
};

export const commandStop: KindRow = {
  subject: commandOf,
  async execute({ action }) {
    const job = jobOf(action);
    // until a command's changes are found, only a running server shows that it has written some of them itself
    if (!job.end) await catchUp(action.conversation_id).catch(console.error);
    if (stopJob(job)) await untilNews(job.changed, () => Boolean(job.end), STOP_MS);
    return {
      ...viewOf(job),
      ...(!job.end && { note: 'The command was told to stop and has not ended yet.' }),
    };
  },
};

export async function startInBackground(
  action: OutboxAction,
  command: string,
  cwd: string,
  signal: AbortSignal,
): Promise<ActionResult> {
  const view = await readJob(startJob(action, command, cwd), 0, FIRST_OUTPUT_MS, signal);
  const note = view.running
    ? 'It keeps running. Read it with command_output, stop it with command_stop.'
    : 'It already ended.';
  return { ...view, background: true, note };
}

export function listJobs(): BackgroundCommand[] {
  return [...jobs.values()].map(({ id, command, cwd, action, end, startedAt, output }) => ({
    id,
    command,
    cwd,
    agent_id: action.agent_id,
    run_id: action.run_id,
    running: !end,
    exit_code: end?.exitCode ?? null,
    started_at: startedAt,
    output: lastOf(output, OUTPUT_LISTED),
  }));
}

/** Stops a command for the owner. Returns false if there is no such command or it has ended. */
export function ownerStop(id: string): boolean {
  const job = jobs.get(id);
  return job ? stopJob(job) : false;
}

/** Forgets all jobs at sign-out, so that the next owner neither sees them nor hears of their end. */
export function forgetJobs() {
  jobs.clear();
}

function startJob(action: OutboxAction, command: string, cwd: string): Job {
  const running = [...jobs.values()].filter(({ end }) => !end).map(({ id }) => id);
  if (running.length >= MOST_RUNNING) {
    throw new Error(
      `${MOST_RUNNING} commands already run in the background. Stop one first (command_stop): ${running.join(', ')}`,
    );
  }

  const env = { ...process.env, PYTHONUNBUFFERED: '1' };
  const tree = startCommandLine(command, {
    cwd,
    env,
    leavesWindows: true,
    onOutput: (text) => append(job, text),
  });
  const job: Job = {
    id: `job_${randomUUID().slice(0, 8)}`,
    command,
    cwd,
    action,
    output: '',
    seen: 0,
    startedAt: Date.now(),
    stopped: false,
    changed: news(),
    killTree: tree.killTree,
  };
  jobs.set(job.id, job);
  append(job, ''); // the window learns of the command even if it prints nothing
  const ended = endOf(tree).then(({ exitCode, startFailure }) => {
    if (startFailure) append(job, `\n${startFailure.message}`);
    job.end = { at: Date.now(), exitCode };
    append(job, '');
  });
  lastsUntil(action, ended);
  forgetOldJobs(jobs);
  return job;
}

function append(job: Job, text: string) {
  job.output = lastOf(job.output + text, OUTPUT_HELD);
  job.seen += text.length;
  job.changed.tell();
  const { id, command, action, end } = job;
  if (!jobs.has(id)) return;
  raise('command:output', {
    run_id: action.run_id,
    conversation_id: action.conversation_id,
    id,
    command,
    text,
    background: true,
    ended: Boolean(end),
    exit_code: end?.exitCode ?? null,
  });
}

/** Waits for new output and returns it from position `from` on. Without `from` it waits for the command's end. */
async function readJob(job: Job, from: number | undefined, waitMs: number, signal: AbortSignal) {
  const hasNews = () => Boolean(job.end) || (from !== undefined && job.seen > from);
  if (waitMs && !hasNews()) {
    await untilNews(job.changed, hasNews, waitMs, signal);
    if (hasNews() && !job.end) await pause(BURST_MS);
    signal.throwIfAborted();
  }
  return viewOf(job, from);
}

function stopJob(job: Job): boolean {
  if (job.end) return false;
  job.stopped = true;
  job.killTree();
  return true;
}

function viewOf({ id, output: held, seen, startedAt, end, stopped }: Job, from?: number) {
  const asked = from === undefined ? held.length : seen - Math.min(Math.max(from, 0), seen);
  const output = lastOf(held, Math.min(asked, OUTPUT_CAP));
  return {
    job_id: id,
    running: !end,
    exit_code: end?.exitCode ?? null,
    output,
    next_from: seen,
    seconds: Math.round(((end?.at ?? Date.now()) - startedAt) / 1000),
    ...(output.length < asked && { truncated: true }),
    ...(stopped && { stopped }),
  };
}

function jobOf({ payload, agent_id }: OutboxAction): Job {
  const job = jobs.get(textOrJson(payload.job_id));
  if (job?.action.agent_id === agent_id) return job;
  throw new Error('no such background command (it may have ended before the app was restarted)');
}

function commandOf({ action }: Asked): string {
  const id = textOrJson(action.payload.job_id);
  return jobs.get(id)?.command ?? id;
}
