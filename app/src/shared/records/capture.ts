// The types of the state of a capture of another application, for its panel and the bar above it.

export const SCREEN_KINDS = ['page', 'menu', 'modal', 'variant'] as const;
export type ScreenKind = (typeof SCREEN_KINDS)[number];

export interface CapturedScreen {
  id: string;
  /** The id of the screen from which this one was opened. */
  parent: string;
  title: string;
  /** The screen's address without query and fragment. */
  url: string;
  kind: ScreenKind;
  tables: number;
  forms: number;
  at: number;
  /** A small picture of the screen, a JPEG as a data URL. Empty if there is none. */
  image: string;
}

/** The latest screens whose arrival the platform has confirmed, the newest last. */
export interface CaptureVisual {
  capture_id: string;
  screens: CapturedScreen[];
}

export interface CaptureStatus {
  active: boolean;
  status: string;
  needs_login?: boolean;
  /** The code of the reason why the application in the open window can't be captured; empty if it can. */
  hindrance?: string;
  /** Whether the capture waits because the application's window is minimised. */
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

/** The origin of the page with the bar above a captured application. This page uses only the two channels below. */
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
  /** The app's theme when the window was opened. Empty if unknown. */
  theme: string;
  /** The origin of the captured page. */
  address: string;
  loading: boolean;
  /** Whether something that the owner started in the bar is still running. */
  pending: boolean;
  needsLogin: boolean;
  /** Whether the owner is signing in on the captured page. */
  signingIn: boolean;
  /** Whether the application can't be captured. Then `error` says why, and the bar has no "Start". */
  hindered: boolean;
  /** The key of the error's sentence, or "". */
  error: string;
  loadFailed: boolean;
  /** Whether the capture's status couldn't be read when the bar was last drawn. */
  lost: boolean;
}

export interface ScanControls {
  action(name: BarAction): void;
  onState(listener: (state: ControlBarState) => void): void;
}
