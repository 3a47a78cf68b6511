import { tellWindow } from '../foundation/event-hub.ts';
import { textOrJson } from '../foundation/outside-values.ts';
import type { VideoProgress, VideoStage } from '../shared/records/video.ts';
import type { VideoWork } from './approved.ts';
import { clamp } from './plan/values.ts';

type More = Pick<VideoProgress, 'file' | 'stage_label' | 'export'>;

/** Updates the progress bar in the main window. */
export function progress({ id, payload }: VideoWork, stage: VideoStage, fraction = 0, more: More = {}) {
  const title = textOrJson(payload.title);
  tellWindow('video:progress', { id, title, stage, fraction: clamp(fraction, 0, 1), ...more });
}
