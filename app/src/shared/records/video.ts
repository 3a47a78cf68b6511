// Videos that agents have made on this computer.

export type VideoStage =
  | 'preparing'
  | 'installing_ffmpeg'
  | 'fetching'
  | 'rendering'
  | 'uploading'
  | 'done'
  | 'reading'
  | 'transcribing';

/** Of a render, or of a look into a file. */
export interface VideoProgress {
  /** The action's id. */
  id: string;
  title: string;
  stage: VideoStage;
  /** From 0 to 1, over all exports. */
  fraction?: number;
  /** The file that is being looked into. */
  file?: string;
  /** What a render is doing, for the aspect in `export`. */
  stage_label?: string;
  export?: string;
}

export interface VideoExport {
  /** Such as "16:9". */
  aspect: string;
  path: string;
  /** Where the main window may play it. */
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
