// A capture of another application, as the panel and the bar above that application see it.

export interface CapturedScreen {
  id: string;
  /** The screen from which it was opened. */
  parent: string;
  title: string;
  /** Without query and fragment. */
  url: string;
  kind: 'page' | 'menu' | 'modal' | 'variant';
  tables: number;
  forms: number;
  at: number;
  /** A small JPEG as a data address, or empty. */
  image: string;
}

/** The last screens that the platform has confirmed, newest last. */
export interface CaptureVisual {
  capture_id: string;
  screens: CapturedScreen[];
}

export interface CaptureStatus {
  active: boolean;
  status: string;
  needs_login?: boolean;
  /** Why the application whose window is open can't be captured; empty when it can. */
  hindrance?: string;
  /** The scan waits for its minimised window. */
  out_of_sight?: boolean;
  capture_id?: string;
  captured?: number;
  queued?: number;
  probes?: number;
  origin?: string;
  current?: string;
  phase?: string;
  pause_reason?: string;
  last_error?: string;
  errors?: number;
  gaps?: string[];
  warnings?: Record<string, number>;
  readiness?: unknown;
  visual?: CaptureVisual | null;
}

/** The bar's page has an origin of its own, and says and hears only this. */
export const barOrigin = 'http://capture.zevovozo.localhost';
export const barAddress = `${barOrigin}/capture-bar/index.html`;
export const barChannels = { action: 'capture-bar:action', state: 'capture-bar:state' };

export const barActions = ['start', 'pause', 'stop', 'back', 'reload', 'login'] as const;
export type BarAction = (typeof barActions)[number];

export interface ControlBarState {
  status: string;
  phase: string;
  captured: number;
  lang: string;
  /** The app's, when the window opened; empty when it isn't known. */
  theme: string;
  /** The origin of the page below. */
  address: string;
  loading: boolean;
  /** Something that the owner asked for is being done. */
  pending: boolean;
  needsLogin: boolean;
  /** The page below is the owner's to use. */
  signingIn: boolean;
  /** It can't be captured, and `error` says why: nothing is left to start. */
  hindered: boolean;
  /** The key of a sentence, or empty. */
  error: string;
  loadFailed: boolean;
  /** The status couldn't be read this time. */
  lost: boolean;
}

export interface ScanControls {
  action(name: BarAction): void;
  onState(listener: (state: ControlBarState) => void): void;
}
