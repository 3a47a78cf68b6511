// Builds apps during a call, one at a time. If the owner leaves the screen, its next opening shows the running build.
import { qv2 } from '../../../shared/qv2.ts';
import { route } from '../../../../shared/platform-path.ts';
import { errorText, readFailure, type ScreenContext } from '../../host/index.ts';
import type { Answer } from '../call/index.ts';
import type { BuildReport, BuildTurn, Calls } from '../routes.ts';
import { t } from '../words.ts';
import { toolResults, buildFailures } from './tool-results.ts';
import { newProgress, shortSummary, takeEvent, type BuildProgress } from './build-log.ts';
import { keptBuild } from './kept-build.ts';

const LONGEST_BUILD_MS = 15 * 60_000;
const TURNS_SENT = 12;

type Outcome =
  | { kind: 'done' }
  | { kind: 'failed'; reason: string }
  /** The event stream broke. The build may still be running. */
  | { kind: 'unknown' };

export type Builds = ReturnType<typeof openBuilds>;

export function openBuilds(ctx: ScreenContext, calls: Calls, callId: () => string, changed: () => void) {
  const kept = keptBuild(ctx.business);
  /** The builds since the screen was opened, which tell the builder what was asked before. */
  const history: BuildTurn[] = [];
  let build: BuildProgress | undefined;
  let startedAt = 0;
  let app = '';
  let finished = 0;
  let previewedApp = '';
  let note = '';

  async function start(instruction: string, answer: Answer) {
    if (build) return answer(toolResults.buildRefused);
    const own = (build = newProgress(t('build_starting'), t('build_sending')));
    startedAt = Date.now();
    note = '';
    changed();

    const { job, outcome } = await run(own, instruction);
    build = undefined;
    if (outcome.kind !== 'unknown') kept.forget();
    const summary = shortSummary(own);
    if (outcome.kind === 'done') {
      history.push({ role: 'user', content: instruction }, { role: 'assistant', content: summary || 'בוצע' });
      finished++;
      showFirstTime();
    } else note = noteOn(outcome);
    changed();
    if (outcome.kind !== 'unknown')
      report(instruction, job, outcome.kind === 'done' ? own.fileCount : undefined);
    if (outcome.kind === 'done') answer(toolResults.buildFinished(own.fileCount, summary));
    else
      answer(outcome.kind === 'failed' ? toolResults.buildFailed(outcome.reason) : toolResults.buildUnknown);
  }

  async function run(own: BuildProgress, instruction: string): Promise<{ job: string; outcome: Outcome }> {
    let job = '';
    try {
      const started = await calls.startBuild(instruction, history.slice(-TURNS_SENT), app);
      job = started.job;
      app = started.app || app;
    } catch (failure) {
      return { job, outcome: { kind: 'failed', reason: startFailure(failure) } };
    }
    if (!job) return { job, outcome: { kind: 'failed', reason: buildFailures.unexplained } };
    kept.keep({ jobId: job, appId: app, instruction, startedAt });
    changed();
    return { job, outcome: await follow(own, job) };
  }

  /** Follows a build to its end. Never resolves if the screen is left. */
  const follow = (own: BuildProgress, job: string) =>
    new Promise<Outcome>((resolve) => {
      const stop = calls.buildEvents(job, (event) => {
        if ('done' in event) return settle(event.error ? { kind: 'unknown' } : { kind: 'done' });
        const failed = takeEvent(own, event.data);
        if (failed) settle({ kind: 'failed', reason: failed.failure || buildFailures.unexplained });
        else changed();
      });
      function settle(outcome: Outcome) {
        stop();
        resolve(outcome);
      }
    });

  function report(instruction: string, job: string, fileCount: number | undefined) {
    const told: BuildReport = {
      session_id: callId(),
      prompt: instruction,
      app_id: app,
      job_id: job,
      status: fileCount === undefined ? 'error' : 'done',
      file_count: fileCount ?? 0,
      duration_ms: Date.now() - startedAt,
    };
    calls.reportBuild(told).catch(() => {}); // if this fails, only the platform's log lacks the build
  }

  /** Shows the progress of a build that was running when the owner left the screen. Returns whether there is one. */
  function resume(): boolean {
    const left = kept.read();
    if (!left) return false;
    if (Date.now() - left.startedAt > LONGEST_BUILD_MS) {
      kept.forget();
      return false;
    }
    const own = (build = newProgress(t('resume_status'), t('resume_log')));
    ({ startedAt, appId: app } = left);
    note = t('resume_detected');
    void follow(own, left.jobId).then((outcome) => {
      build = undefined;
      if (outcome.kind !== 'unknown') kept.forget();
      if (outcome.kind === 'done') {
        finished++;
        showFirstTime();
      }
      note = outcome.kind === 'done' ? t('resume_done') : noteOn(outcome);
      changed();
    });
    return true;
  }

  /** Opens the preview after an app's first successful build since the screen was opened. */
  function showFirstTime() {
    if (!app || app === previewedApp) return;
    previewedApp = app;
    void openPreview();
  }

  async function openPreview() {
    try {
      const path = route`/apps/${app}/preview?qve2_preview=1&qve2_no_ab=1&qve2_no_analytics=1`;
      if (!(await qv2.openAuthed(path))) throw new Error('not opened');
    } catch (failure) {
      if (!ctx.signal.aborted) ctx.toastFailure(failure, errorText(failure, t('preview_failed')));
    }
  }

  return {
    start,
    resume,
    openPreview,
    tellProgress(answer: Answer) {
      const seconds = Math.round((Date.now() - startedAt) / 1000);
      if (build) answer(toolResults.buildRunning(build.phase, build.files.length, seconds));
      else answer(app ? toolResults.appExists : toolResults.nothingBuilt);
    },
    current: () => build,
    app: () => app,
    hasFinished: () => finished > 0,
    note: () => note,
    closeNote() {
      note = '';
      changed();
    },
  };
}

const noteOn = (outcome: Outcome) => t(outcome.kind === 'unknown' ? 'build_unknown' : 'build_failed');

function startFailure(failure: unknown): string {
  const { status, message } = readFailure(failure);
  if (status === 401) return buildFailures.signedOut;
  if (status === 402) return buildFailures.noCredits;
  return buildFailures.notStarted(String(status || message));
}
