/** The actions by which an agent reads video files and makes a video. The video code is loaded at first use. */
import { dirname, join } from 'node:path';
import { asList, asNumber, textOrJson } from '../../foundation/outside-values.ts';
import { sha256File } from '../../foundation/file-digest.ts';
import { exactPlace, realPath } from '../../foundation/real-path.ts';
import { decide } from '../../permissions/decision.ts';
import { notes } from '../../shared/approval-notes.ts';
import { cut } from '../../shared/cut.ts';
import type { LocalFacts } from '../../shared/records/action.ts';
import { shell } from '../../shell/index.ts';
import type { Approved } from '../../video/approved.ts';
import { absolutePath, type ActionResult, type Allowed, type Asked, type KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { fileKey } from '../resource-locks.ts';
import { endingWithRun, trackChild } from '../running-children.ts';

const MOST_PROBED = 20;

/** For each action, the real paths of its files and folders at the time when the permission was judged. */
const judgedPlaces = new WeakMap<OutboxAction, ReadonlySet<string>>();

const pathsOf = (listed: unknown) => asList(listed).flatMap((path) => absolutePath(path) ?? []);

function judged<Request extends { path: string; sources: string[] }>(
  action: OutboxAction,
  request: Request,
  more = request.path,
): Request {
  judgedPlaces.set(action, new Set([more, ...request.sources].map(realPath)));
  return request;
}

export const videoProbe: KindRow = {
  /**
   * Leaves out files that the policy refuses, so that the others can be read. The agent gets an error for each of them.
   * If the policy refuses all files, none is left out, so that the whole action is denied.
   */
  request(action, place) {
    const { payload, agent_id, kind } = action;
    const paths = probedPaths(payload);
    const open = paths.filter((path) => decide({ kind, agent_id, place, path }).decision !== 'deny');
    const [path, ...sources] = open.length ? open : paths;
    if (!path) throw new Error('paths is required');
    return judged(action, { path, sources });
  },
  subject: ({ request: { path = '', sources = [] } }) => [path, ...sources].join('\n'),
  card: ({ action: { payload } }) => ({
    note_keys: notes(payload.transcribe === true && 'perm_video_audio_leaves_note'),
  }),
  execute: (allowed) =>
    untilStopped(allowed, async (signal) => {
      const { probeVideos } = await import('../../video/probe.ts');
      const { action } = allowed;
      return { ...(await probeVideos(action, probedPaths(action.payload), approvedOf(allowed), signal)) };
    }),
};

const probedPaths = ({ paths, path }: OutboxAction['payload']) =>
  pathsOf(Array.isArray(paths) ? paths : [path]).slice(0, MOST_PROBED);

export const videoRender: KindRow = {
  keys: ({ payload }) => ['video:render', fileKey(outputOf(payload))],
  request(action) {
    const path = outputOf(action.payload);
    return judged(action, { path, sources: pathsOf(action.payload.sources) }, dirname(path));
  },
  subject({ action: { payload }, request }) {
    const { title, filename, seconds, exports } = payload;
    const length = asNumber(seconds) ? `~${Math.round(asNumber(seconds))}s · ` : '';
    const facts = length + asList(exports).map(textOrJson).join(' + ');
    const name = cut(textOrJson(title || filename || 'video'), 120);
    return `${name} → ${outputDirOf(request)}${facts && `\n${facts}`}`;
  },
  card: ({ action: { payload }, request: { sources = [] } }) => ({
    detail: sources.map(withRealPlace).join('\n'),
    note_keys: notes(
      'perm_video_render_note',
      Boolean(payload.sends_audio) && 'perm_video_audio_leaves_note',
      Boolean(payload.upload) && 'perm_video_upload_note',
    ),
  }),
  execute: (allowed) =>
    untilStopped(allowed, async (signal) => {
      const [{ renderVideo }, { playerAddress }] = await Promise.all([
        import('../../video/render.ts'),
        import('../../video/outputs.ts'),
      ]);
      const { action, request } = allowed;
      const result = await renderVideo(action, outputDirOf(request), approvedOf(allowed), signal);
      const { title, output_dir } = result;
      const outputs = result.outputs.map((output) => ({
        ...output,
        view_url: playerAddress(output.view_url),
      }));
      const video = { title, output_dir, outputs };
      return { ...result, _local: { ...(await savedVideo(result.outputs[0]?.path)), video } };
    }),
};

/**
 * What the activity log needs to undo the making of a video. Of several files only the first is noted; it is always
 * new.
 */
async function savedVideo(path: string | undefined): Promise<LocalFacts> {
  if (!path) return {};
  const sha256_after = await sha256File(path);
  return { saved_path: path, resolved_path: exactPlace(path), created_new: true, sha256_after };
}

function outputOf(payload: OutboxAction['payload']): string {
  const folder = absolutePath(payload.output_dir) ?? join(shell.app.folder('videos'), 'Zevovozo');
  const name = textOrJson(payload.filename || 'video')
    .replace(/[<>:"/\\|?*]/g, ' ')
    .slice(0, 80);
  return join(folder, `${name}.mp4`);
}

const outputDirOf = ({ path = '' }: Asked['request']) => dirname(path);

function withRealPlace(path: string): string {
  const real = realPath(path);
  return real === path ? path : `${path} → ${real}`;
}

function approvedOf({ action, request }: Allowed): Approved {
  const places = judgedPlaces.get(action);
  const { agent_id, place } = request;
  return {
    placeOf(path) {
      const real = realPath(path);
      return places?.has(real) ? real : undefined;
    },
    decide: (kind, path) => decide({ kind, agent_id, place, path }),
  };
}

/** Stops the work, and all processes that it has started, when the agent's run that asked for it is stopped. */
async function untilStopped(
  { action, signal }: Allowed,
  work: (signal: AbortSignal) => Promise<ActionResult>,
): Promise<ActionResult> {
  const stop = new AbortController();
  let reason = '';
  const untrack = trackChild((why) => {
    reason = why;
    stop.abort();
  }, action.id);
  try {
    return await endingWithRun(action, () => work(AbortSignal.any([signal, stop.signal])));
  } catch (failure) {
    if (!reason || signal.aborted) throw failure;
    return { cancelled: true, cancel_reason: reason };
  } finally {
    untrack();
  }
}
