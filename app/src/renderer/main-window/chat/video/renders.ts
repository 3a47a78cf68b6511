// Turns the events of local video work into a state: the renders in progress, and the video that was finished last.
import type { ActionDone } from '../../../../shared/records/action.ts';
import type { RenderedVideo, VideoProgress, VideoStage } from '../../../../shared/records/video.ts';

export interface Renders {
  /** The renders in progress, in the order in which they began. */
  running: VideoProgress[];
  finished?: RenderedVideo;
}

/** The stages that only a render has. Reading a file reports progress too, but never its end. */
const stagesOfRenderAlone: VideoStage[] = ['preparing', 'fetching', 'rendering', 'uploading'];

/** Returns the same object if the event changes nothing. A finished render stays at 100% until its result arrives. */
export function afterProgress(renders: Renders, progress: VideoProgress): Renders {
  const at = renders.running.findIndex(({ id }) => id === progress.id);
  if (at >= 0) {
    const fraction = progress.stage === 'done' ? 1 : progress.fraction;
    return { ...renders, running: renders.running.with(at, { ...progress, fraction }) };
  }
  if (!progress.id || !stagesOfRenderAlone.includes(progress.stage)) return renders;
  return { ...renders, running: [...renders.running, progress] };
}

export function afterAction(renders: Renders, { id, kind, status, video }: ActionDone): Renders {
  if (kind !== 'video_render') return renders;
  return {
    running: renders.running.filter((render) => render.id !== id),
    finished: status === 'completed' && video ? video : renders.finished,
  };
}
