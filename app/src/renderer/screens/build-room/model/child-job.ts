// A job that the agent has started, such as a build or a video, and that is polled until it ends.
import { asList, asRecord } from '../../host/index.ts';
import { safeArtifact } from './artifact.ts';
import { firstGiven, firstText, text, type Fields } from './fields.ts';
import { readEvent, type RoomEvent } from './room-event.ts';
import { hasEnded, progressOf, statusOf, type Status } from './status.ts';

export interface ChildJob {
  isFound: boolean;
  id: string;
  kind: string;
  status: Status;
  phase: string;
  detail: string;
  terminal: boolean;
  /** A different text after every change of the job. */
  version: string;
  fields: Fields;
}

export function readJob(answer: unknown): ChildJob {
  const job = asRecord(answer);
  const latest = asRecord(job.latest_event);
  const saysEnded = job.terminal === true || job.done === true;
  const told = statusOf(firstGiven(job.status, latest.status), '', job);
  const status = saysEnded && !hasEnded(told) && told !== 'attention' ? 'completed' : told;
  const error = asRecord(job.error);
  const errors = asList(job.errors).map((entry) => text(asRecord(entry).message) || text(entry));
  return {
    isFound: job.found !== false,
    id: firstText(job.id, job.job_id, job.child_job_id),
    kind: firstText(job.kind, job.child_job_type, job.product_job_kind, job.job_type),
    status,
    phase: firstText(job.phase_code, job.phase, latest.phase_code, latest.phase, latest.type),
    detail: firstText(
      error.message,
      job.error,
      ...errors,
      job.message,
      job.detail,
      latest.message,
      latest.detail,
    ),
    terminal: saysEnded || hasEnded(status),
    version: firstText(job.event_count, job.version, job.updated_at, latest.id),
    fields: job,
  };
}

interface Around {
  title?: string;
  detail?: string;
  runId?: string;
  conversationId?: string;
  capabilityId?: string;
}

/** Turns a job's state into an event, so that jobs and events update the cards in the same way. */
export function jobEvent(job: ChildJob, around: Around = {}): RoomEvent {
  const { fields, id } = job;
  const latest = asRecord(fields.latest_event);
  const artifact = safeArtifact(
    firstGiven(fields.artifact, fields.output, latest.artifact, latest.output),
    firstText(fields.artifact_url, fields.output_url, latest.artifact_url, latest.output_url),
  );
  const progress = firstGiven(fields.progress, latest.progress, latest.percentage, latest.percent, latest);
  const updatedAt = firstText(fields.updated_at, fields.completed_at, latest.updated_at, latest.created_at);
  return readEvent({
    id: id && `child-job:${id}:${job.version || Date.now()}:${job.status}`,
    event_type: job.terminal ? 'child_job_completed' : 'child_job_progress',
    status: job.status,
    title: firstText(around.title, fields.title),
    message: job.detail || around.detail,
    run_id: firstText(around.runId, fields.run_id),
    conversation_id: firstText(around.conversationId, fields.conversation_id),
    capability_id: firstText(around.capabilityId, fields.capability_id),
    child_job_id: id,
    progress: progressOf(progress),
    artifact,
    deep_link: firstText(
      fields.deep_link,
      fields.deepLink,
      fields.studio_url,
      fields.route,
      latest.deep_link,
      latest.route,
    ),
    terminal: job.terminal,
    occurred_at: updatedAt || new Date().toISOString(),
    metadata: { child_job_type: job.kind },
  });
}
