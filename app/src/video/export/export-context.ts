import type { EncoderInfo } from '../encoder/encoder.ts';
import type { MediaFile } from '../encoder/media.ts';
import type { PageFiles } from '../pages/page-frames.ts';
import type { CaptionWord, Fit, VideoPlan } from '../plan/video-plan.ts';
import type { Frame } from './encoder-args.ts';

/** What all steps of an export share. */
export interface ExportContext {
  plan: VideoPlan;
  ff: EncoderInfo;
  /** The folder for temporary files; the render deletes it. */
  dir: string;
  frame: Frame;
  signal: AbortSignal;
  pageFiles: PageFiles;
  /** Maps each path or address of a media file in the plan to that file on this computer. */
  sources: ReadonlyMap<string, string>;
  /** Facts about the files of footage and b-roll, by path. */
  info: ReadonlyMap<string, MediaFile>;
  /** Number for the next temporary file. */
  seq: number;
  /**
   * How footage is fitted into the frame if the plan doesn't set that. If this is empty, the footage's shape decides.
   */
  fit: Fit | '';
  agentId: string;
  /** Results that all exports of a render share. */
  shared: { baseWords?: CaptionWord[]; voiceWords?: CaptionWord[] };
  /** The cost of speech recognition in USD. */
  cost: number;
  /** Reports the present stage and the finished part, from 0 to 1. */
  tick(stage: string, fraction: number): void;
}
