// The state of a capture of another application, for its panel and for the bar above that application.

export interface CapturedScreen {
  id: string;
  /** The id of the screen from which this one was opened. */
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
  /** Why the application in the open window can't be captured; empty if it can. */
  hindrance?: string;
  /** Whether the capture waits because its window is minimised. */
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

/** The bar's page has an origin of its own. It uses only these two channels. */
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
  /** The app's theme when the window was opened; empty if unknown. */
  theme: string;
  /** The origin of the captured page below the bar. */
  address: string;
  loading: boolean;
  /** Whether an action of the owner is still running. */
  pending: boolean;
  needsLogin: boolean;
  /** Whether the owner is using the page below to sign in. */
  signingIn: boolean;
  /** Whether the application can't be captured. `error` says why, and "Start" isn't offered. */
  hindered: boolean;
  /** The key of the error's sentence, or "". */
  error: string;
  loadFailed: boolean;
  /** The status couldn't be read this time. */
  lost: boolean;
}

export interface ScanControls {
  action(name: BarAction): void;
  onState(listener: (state: ControlBarState) => void): void;
}
