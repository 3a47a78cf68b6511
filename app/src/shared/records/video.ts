// Videos that agents make on this computer, and their progress.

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
  /** The action's id. */
  id: string;
  title: string;
  stage: VideoStage;
  /** From 0 to 1, over all exports. */
  fraction?: number;
  /** The file that is being read. */
  file?: string;
  /** The current step of a render. `export` is the aspect that it works on. */
  stage_label?: string;
  export?: string;
}

export interface VideoExport {
  /** For example "16:9". */
  aspect: string;
  path: string;
  /** An address at which the main window can play it. */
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
