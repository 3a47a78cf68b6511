// Jobs that the builder has started in other areas of the practice platform, such as the build of an app, in the form
// in which the build room shows them.
import { randomUUID } from 'node:crypto';
import { timeNow } from '../server/routes.ts';
import type { Job } from '../app-builder/builds.ts';

export interface ChildJob {
  id: string;
  answer(): Record<string, unknown>;
}

interface About {
  title: string;
  capability: string;
  runId: string;
  conversationId: string;
}

const USUAL_EVENTS = 45;

/** Shows a build of the app builder as a job in the build room. */
export function buildAsJob(job: Job, { title, capability, runId, conversationId }: About): ChildJob {
  return {
    id: job.id,
    answer() {
      const { events, status, app } = job;
      const phase = events.findLast(({ type }) => type === 'phase')?.text;
      const failure = events.findLast(({ type }) => type === 'error')?.message;
      return {
        found: true,
        job_id: job.id,
        kind: 'generation',
        title,
        status,
        capability_id: capability,
        run_id: runId,
        conversation_id: conversationId,
        event_count: `${events.length}-${status}`,
        progress:
          status === 'completed' ? 100 : Math.min(95, Math.round((events.length / USUAL_EVENTS) * 100)),
        artifact_url: `/apps/${app.id}/preview`,
        error: failure,
        latest_event: { phase, type: phase, created_at: timeNow() },
      };
    },
  };
}

/** A job that ends after `seconds`. `end` is its status from then on. */
export function timedJob(
  { title, capability, runId, conversationId }: About,
  { seconds, url, end = 'completed', error }: { seconds: number; url?: string; end?: string; error?: string },
): ChildJob {
  const id = `job_${randomUUID().slice(0, 8)}`;
  const begun = Date.now();
  return {
    id,
    answer() {
      const done = Math.min(1, (Date.now() - begun) / (seconds * 1000));
      const isOver = done === 1;
      return {
        id,
        kind: 'video',
        title,
        status: isOver ? end : 'processing',
        done: isOver,
        requires_attention: (isOver && end === 'dead') || undefined,
        progress: { current: Math.round(done * 10), total: 10 },
        phase: 'Putting the scenes together',
        capability_id: capability,
        run_id: runId,
        conversation_id: conversationId,
        version: Math.round(done * 10),
        updated_at: timeNow(),
        ...(isOver && { error, artifact_url: url }),
      };
    },
  };
}
