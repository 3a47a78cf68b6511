/** The record of a video plan. Only `normalizePlan` creates such a record. */

export const PLAN_VERSION = 1;
export const ASPECTS = ['9:16', '16:9', '1:1', '4:5'] as const;
/** The short side of the video in pixels. */
const QUALITY_SHORT_SIDE = { '720p': 720, '1080p': 1080, '4k': 2160 } as const;
/** The transitions between scenes. All but "cut" are names of the encoder's "xfade" transitions. */
export const TRANSITIONS = [
  'cut',
  'fade',
  'fadeblack',
  'fadewhite',
  'dissolve',
  'slideleft',
  'slideright',
  'slideup',
  'slidedown',
  'wipeleft',
  'wiperight',
  'smoothleft',
  'smoothright',
  'circleopen',
  'zoomin',
] as const;
export const GRADE_PRESETS = ['none', 'natural', 'punchy', 'warm', 'cool', 'film', 'bw', 'moody'] as const;
export const CAPTION_STYLES = ['bold', 'boxed', 'clean', 'karaoke'] as const;
export const CAPTION_POSITIONS = ['lower', 'center', 'upper'] as const;
export const FITS = ['cover', 'contain', 'blur'] as const;
export const MOTIONS = ['none', 'zoomin', 'zoomout', 'panleft', 'panright'] as const;

export type Aspect = (typeof ASPECTS)[number];
type Quality = keyof typeof QUALITY_SHORT_SIDE;
export type Fit = (typeof FITS)[number];
type CaptionStyle = (typeof CAPTION_STYLES)[number];
export type CaptionPosition = (typeof CAPTION_POSITIONS)[number];

/** The name of a preset, or a record of settings. Only `gradeChain` reads this value. */
export type VideoGrade = unknown;

/** A range in seconds of the source. `to` is excluded. */
export interface TimeRange {
  from: number;
  to: number;
}

export interface SilenceRemoval {
  threshold_db: number;
  min_silence: number;
  /** How many seconds of each silence are kept at its beginning and at its end. */
  keep: number;
}

/** A zoom. Times are in seconds of the finished scene; `x` and `y` are the focus as fractions of the frame. */
export interface PunchIn {
  start: number;
  end: number;
  scale: number;
  x: number;
  y: number;
  ease: number;
}

export interface HtmlScene {
  kind: 'html';
  html: string;
  duration: number;
}

export interface ImageScene {
  kind: 'image';
  source: string;
  duration: number;
  motion: (typeof MOTIONS)[number];
  fit: Fit;
  /** The scene's own colour grade; missing if it has none. */
  grade?: VideoGrade;
}

export interface FootageScene {
  kind: 'footage';
  source: string;
  in: number;
  /** Where the scene ends in the source, in seconds. Null means the end of the source. */
  out: number | null;
  cuts: TimeRange[];
  remove_silences: SilenceRemoval | null;
  speed: number;
  zooms: PunchIn[];
  /** How the footage fits into the frame. If this is empty, each export chooses. */
  fit: Fit | '';
  focus_x: number;
  volume: number;
  mute: boolean;
  grade?: VideoGrade;
}

export type VideoScene = HtmlScene | ImageScene | FootageScene;

/** Something with a place on the final timeline. Times are in seconds. */
interface Placed {
  start: number;
  duration: number;
}

export interface HtmlOverlay extends Placed {
  kind: 'html';
  html: string;
  transparent: boolean;
}

export interface BrollOverlay extends Placed {
  kind: 'broll';
  source: string;
  in: number;
  fit: Fit;
  mute: boolean;
  volume: number;
  grade?: VideoGrade;
}

export type VideoOverlay = HtmlOverlay | BrollOverlay;

export interface CaptionWord {
  text: string;
  start: number;
  end: number;
}

export interface Voiceover {
  source: string;
  start: number;
  volume: number;
  words: CaptionWord[];
  text: string;
}

export interface Music {
  source: string;
  volume: number;
  duck: boolean;
  fade_in: number;
  fade_out: number;
  start: number;
  offset: number;
}

export interface VideoCaptions {
  from: 'voiceover' | 'audio' | 'words';
  words: CaptionWord[];
  text: string;
  language: string;
  style: CaptionStyle;
  position: CaptionPosition;
  highlight: string[];
  accent: string;
  color: string;
  /** The most words of a caption; 0 means automatic. */
  max_words: number;
  /** The font's name; empty means automatic. */
  font: string;
  size: number;
}

export interface VideoExport {
  aspect: Aspect;
  fit: Fit | '';
}

export interface VideoPlan {
  version: typeof PLAN_VERSION;
  title: string;
  /** The file's name without its ending. Never empty. */
  filename: string;
  output_dir: string;
  assets: Map<string, string>;
  aspect: Aspect;
  quality: Quality;
  fps: number;
  scenes: VideoScene[];
  overlays: VideoOverlay[];
  transition: { type: (typeof TRANSITIONS)[number]; duration: number };
  voiceover: Voiceover | null;
  music: Music | null;
  captions: VideoCaptions | null;
  grade: VideoGrade;
  /** The loudness in LUFS. If it is null, the loudness isn't changed. */
  loudness: number | null;
  exports: VideoExport[];
}

/** An error in a plan. The message tells the plan's author where the error is. */
export class PlanError extends Error {
  readonly code = 'invalid_plan';
}

/** The frame's size for any aspect ratio. Width and height are even, as the encoder requires. */
export function sizeFor(aspect: string, quality: string = '1080p'): { width: number; height: number } {
  const [across = 0, down = 0] = aspect.split(':').map(Number);
  if (!across || !down) throw new PlanError(`unknown aspect ${aspect}`);
  const short = QUALITY_SHORT_SIDE[quality as Quality] ?? QUALITY_SHORT_SIDE['1080p'];
  const long = Math.round((short * Math.max(across / down, down / across)) / 2) * 2;
  return across >= down ? { width: long, height: short } : { width: short, height: long };
}
