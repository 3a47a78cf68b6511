import type { EncoderInfo } from '../encoder/encoder.ts';
import type { MediaFile } from '../encoder/media.ts';
import type { PageGround } from '../pages/page-frames.ts';
import type { CaptionWord, Fit, VideoPlan } from '../plan/video-plan.ts';
import type { Frame } from './encoder-args.ts';

/** What the steps of one export share. */
export interface ExportContext {
  plan: VideoPlan;
  ff: EncoderInfo;
  /** For its working files; the render removes it. */
  dir: string;
  frame: Frame;
  signal: AbortSignal;
  ground: PageGround;
  /** By the source's text. */
  sources: ReadonlyMap<string, string>;
  /** Of footage and b-roll, by their files. */
  info: ReadonlyMap<string, MediaFile>;
  /** Counts the working files. */
  seq: number;
  /** Of footage that names none; empty is chosen by its shape. */
  fit: Fit | '';
  agentId: string;
  /** What all exports of a render have in common once one of them knows it. */
  shared: { baseWords?: CaptionWord[]; voiceWords?: CaptionWord[] };
  /** What the platform took for its hearing, in USD. */
  cost: number;
  /** What this export is doing, and how much of it is done, from 0 to 1. */
  tick(stage: string, fraction: number): void;
}
