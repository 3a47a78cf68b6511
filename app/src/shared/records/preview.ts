/** The page beside the conversation. If there is none, all texts are "" and all flags false. */
export interface PreviewState {
  url: string;
  title: string;
  loading: boolean;
  /** Whether the page has something to show. It is hidden until then. */
  ready: boolean;
  back: boolean;
  forward: boolean;
  /** The page's background as a CSS colour, shown while the page itself is hidden. Empty until it is ready. */
  background: string;
}

/** "stop" closes the page; "browser" opens its address in the owner's browser. */
export type PreviewAction = 'back' | 'forward' | 'reload' | 'stop' | 'browser';

/** A small picture of a web page. */
export interface PagePicture {
  /** The data address of a JPEG, 960 pixels wide. */
  src: string;
  title: string;
}
