/** The state of the web page beside the conversation. Without one, all texts are "" and all flags false. */
export interface PreviewState {
  url: string;
  title: string;
  loading: boolean;
  /** Whether the page has something to show. The page is hidden until then. */
  ready: boolean;
  back: boolean;
  forward: boolean;
  /** The page's background as a CSS colour, shown while the page is hidden. Empty until the page is ready. */
  background: string;
}

/** What the owner can do with the page. "stop" closes it; "browser" opens its address in the owner's browser. */
export type PreviewAction = 'back' | 'forward' | 'reload' | 'stop' | 'browser';

/** A small picture of a web page. */
export interface PagePicture {
  /** A JPEG as a data URL, 960 pixels wide. */
  src: string;
  title: string;
}
