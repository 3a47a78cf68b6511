/** The page beside the conversation. Without one the texts are empty and nothing is true. */
export interface PreviewState {
  url: string;
  title: string;
  loading: boolean;
  /** It has something to show; until then it stays out of sight. */
  ready: boolean;
  back: boolean;
  forward: boolean;
  /** The page's own background as a CSS colour, to stand in its place while it steps aside. Empty until it is ready. */
  background: string;
}

/** "stop" ends the page with whatever it plays; "browser" opens its address outside the app. */
export type PreviewAction = 'back' | 'forward' | 'reload' | 'stop' | 'browser';

/** What a page looks like. */
export interface PagePicture {
  /** The data address of a JPEG, 960 pixels wide. */
  src: string;
  title: string;
}
