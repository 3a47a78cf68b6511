// The types of videos that agents make on this computer, and of their progress.

export type VideoStage =
  | 'preparing'
  | 'installing_ffmpeg'
  | 'fetching'
  | 'rendering'
  | 'uploading'
  | 'done'
  | 'reading'
  | 'transcribing';

/** The progress of rendering a video, or of reading a file. */
export interface VideoProgress {
  /** The id of the agent's action. */
  id: string;
  title: string;
  stage: VideoStage;
  /** From 0 to 1. If the video is made in several aspect ratios, for all of them together. */
  fraction?: number;
  /** The name of the file that is being read. */
  file?: string;
  /** The current step of the rendering. `export` is the aspect ratio of the video that is being made. */
  stage_label?: string;
  export?: string;
}

export interface VideoExport {
  /** The aspect ratio, for example "16:9". */
  aspect: string;
  path: string;
  /** The address at which the main window can play the video. */
  view_url: string;
  duration_s: number;
  size_bytes: number;
  width?: number;
  height?: number;
}

export interface RenderedVideo {
  title: string;
  output_dir: string;
  outputs: VideoExport[];
}
