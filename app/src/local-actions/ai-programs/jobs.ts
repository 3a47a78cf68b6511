/** The jobs of AI programs since sign-in. An agent can read and stop only its own jobs; the owner can stop any. */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { news } from '../../foundation/event-hub.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import type { AiJobRow } from '../../shared/records/local-ai.ts';
import { forgetOldJobs } from '../ended-jobs.ts';
import { LONGEST_WAIT_SECONDS } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { untilNews } from '../until-news.ts';
import type { JobAnswer, JobOutput } from './job-output.ts';
import type { MadeFile } from './made-files.ts';

export interface Job {
  id: string;
  /** `agent` and `agentName`: the id and name of the AI program. */
  agent: string;
  agentName: string;
  /** The id of the platform's agent that started the job. */
  owner: string;
  cwd: string;
  output: JobOutput;
  startedAt: number;
  end?: { at: number; exitCode: number; final: JobAnswer; files: MadeFile[] };
  uploads?: object[];
  /** True when the program has ended and its files are uploaded. */
  done: boolean;
  stopped: boolean;
  /** Raised at new output, at the program's end and after the uploads. */
  changed: ReturnType<typeof news<[]>>;
  /** Aborted when the action service stops. */
  signal: AbortSignal;
  kill(): void;
}

const MAX_JOBS = 4;
const PROGRESS_SHOWN = 6000;
/** A wait of up to this length ends at the first new output, a longer one only at the job's end. */
const SHORT_WAIT_SECONDS = 30;
const BURST_MS = 150;

const jobs = new Map<string, Job>();
/** Ids of jobs that count towards the limit but don't run yet. */
const starting = new Set<string>();

/** Starts a job and adds it to the list. Throws if too many run, counting those that are being started. */
export async function inFreePlace(start: (id: string) => Promise<Job>): Promise<Job> {
  const running = [...keptJobs().flatMap(({ id, end }) => (end ? [] : id)), ...starting];
  if (running.length >= MAX_JOBS) {
    throw new Error(
      `${MAX_JOBS} AI jobs already run on this computer. Wait for one, or stop one with agent_stop: ${running.join(', ')}`,
    );
  }
  const id = `ai_${randomUUID().slice(0, 8)}`;
  starting.add(id);
  try {
    const job = await start(id);
    jobs.set(id, job);
    forgetOldJobs(jobs);
    return job;
  } finally {
    starting.delete(id);
  }
}

/** All jobs, without those of an owner who has signed out. */
function keptJobs(): Job[] {
  for (const { id, signal } of jobs.values()) if (signal.aborted) jobs.delete(id);
  return [...jobs.values()];
}

export function jobOf({ payload, agent_id }: OutboxAction): Job {
  const job = keptJobs().find(({ id, owner }) => id === textOrJson(payload.job_id) && owner === agent_id);
  if (!job) throw new Error('no such AI job (it may have ended before the app was restarted)');
  return job;
}

export function listJobs(): AiJobRow[] {
  return keptJobs().map(({ id, agent, agentName, cwd, end, startedAt, output }) => ({
    id,
    agent,
    agent_name: agentName,
    cwd,
    running: !end,
    started_at: startedAt,
    output: output.last(4000),
  }));
}

/** Stops a job for the owner. Returns false if there is no such job or the job has ended. */
export function ownerStop(id: string): boolean {
  const job = keptJobs().find((one) => one.id === id);
  if (!job || job.end) return false;
  job.stopped = true;
  job.kill();
  return true;
}

/** Waits up to `seconds` for the job's end, and then for its uploads. A short wait also ends at new output. */
export async function waitFor(job: Job, seconds: number) {
  const { changed, output, signal } = job;
  const before = output.written();
  const hasNews = () => Boolean(job.end) || (seconds <= SHORT_WAIT_SECONDS && output.written() > before);
  await untilNews(changed, hasNews, Math.min(seconds, LONGEST_WAIT_SECONDS) * 1000, signal);
  if (hasNews() && !job.end) await pause(BURST_MS);
  if (job.end) await untilNews(changed, () => job.done, LONGEST_WAIT_SECONDS * 1000, signal);
  signal.throwIfAborted();
}

/** What an agent reads about a job: only its later output, if `from` is the `next_from` of an earlier answer. */
export function view(job: Job, from = NaN) {
  const { id, agent, agentName, cwd, output, startedAt, end, stopped, uploads } = job;
  const unread = Number.isFinite(from) ? Math.max(output.written() - Math.floor(from), 0) : Infinity;
  const progress = output.last(Math.min(unread, PROGRESS_SHOWN));
  const seconds = Math.round(((end?.at ?? Date.now()) - startedAt) / 1000);
  const always = { job_id: id, agent, agent_name: agentName, running: !end, cwd, seconds };
  if (!end) return { ...always, progress, next_from: output.written() };
  return {
    ...always,
    exit_code: end.exitCode,
    ...(stopped && { stopped }),
    ...end.final,
    files: end.files,
    ...(uploads && { uploads }),
    ...(!end.final.answer && progress && { last_output: progress }),
  };
}
