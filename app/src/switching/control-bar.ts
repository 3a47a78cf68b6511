// The bar above the captured application: what it shows, and what the owner asks for there.
import { inTime } from '../foundation/in-time.ts';
import { currentLang } from '../settings/main-words.ts';
import { messageOf } from '../shared/error-mark.ts';
import {
  barActions,
  barAddress,
  barChannels,
  type BarAction,
  type CaptureStatus,
  type ControlBarState,
} from '../shared/records/capture.ts';
import { shell, type Sender } from '../shell/index.ts';
import type { SourceWindow } from './source-window.ts';

const PAINT_MS = 750;

const actionFailures: Record<string, string> = {
  source_load_failed: 'sw_load_failed',
  source_loading: 'sw_loading',
  finish_source_login: 'sw_login_visible',
  return_to_source_after_login: 'sw_return_source',
  open_source_first: 'sw_source_login',
  source_changed: 'sw_source_changed',
  platform_is_not_source: 'sw_invalid_source',
  platform_no_answer: 'sw_no_answer',
  sign_in_required: 'sw_session_required',
};

const crawlFailures: Record<string, string> = {
  source_blank: 'sw_load_failed',
  source_login: 'sw_login_visible',
  source_still_loading: 'sw_still_loading',
  source_visual_unstable: 'sw_still_loading',
  source_screenshot_unavailable: 'sw_error',
  source_readiness_unavailable: 'sw_error',
};
function crawlFailure({ status, pause_reason, last_error = '' }: Partial<CaptureStatus> = {}): string {
  if (status !== 'paused') return '';
  if (pause_reason === 'sign_in_required') return 'sw_session_required';
  if (pause_reason === 'computer_suspended') return 'sw_slept';
  if (last_error === 'platform_no_answer') return pause_reason === 'finalize_failed' ? 'sw_unfinished' : '';
  if (/upload: /.test(last_error)) return 'sw_no_answer';
  return /^(?:source_http_|ERR_)/.test(last_error) ? 'sw_load_failed' : (crawlFailures[last_error] ?? '');
}

export interface ControlBarOptions {
  getState(): Promise<CaptureStatus>;
  onAction(action: Exclude<BarAction, 'reload'>): Promise<unknown>;
  theme: string;
}

export type ControlBar = ReturnType<typeof makeControlBar>;

/** One bar at a time is in use: a new one hears in its place. */
let current: ControlBar | undefined;

export function makeControlBar(source: SourceWindow, { getState, onAction, theme }: ControlBarOptions) {
  let isPainting = false;
  let isPending = false;
  let error = '';
  const timer = setInterval(() => void paint(), PAINT_MS);
  timer.unref();

  async function paint() {
    const { window } = source;
    if (isPainting || !window || window.isDestroyed()) return;
    isPainting = true;
    try {
      const status = await inTime(5000, getState()).catch(() => undefined);
      if (source.window !== window) return;
      const { address } = source.view;
      /** What has paused the crawl is no longer true once the owner signs in again or goes on. */
      const isDealtWith = isPending || source.mode === 'login';
      const state: ControlBarState = {
        status: status?.status ?? '',
        phase: status?.phase ?? '',
        captured: status?.captured ?? 0,
        lang: currentLang(),
        theme,
        address: /^https?:/.test(address) ? new URL(address).origin : source.origin,
        loading: source.isLoading,
        pending: isPending,
        needsLogin: status?.pause_reason === 'login' && source.mode === 'scan',
        signingIn: source.mode === 'login',
        error: error || (source.loadFailed ? 'sw_load_failed' : isDealtWith ? '' : crawlFailure(status)),
        loadFailed: source.loadFailed,
        lost: status === undefined,
      };
      window.page.send(barChannels.state, state);
    } finally {
      isPainting = false;
    }
  }

  const bar = {
    paint,
    async act({ page, address }: Sender, wanted: unknown) {
      const action = barActions.find((one) => one === wanted);
      if (!action || page !== source.window?.page || address !== barAddress) return;
      if (action === 'back') return void (await onAction(action)); // whatever else takes its time
      if (isPending) return;
      isPending = true;
      error = '';
      void paint();
      try {
        if (action === 'reload') source.view.reload();
        else await onAction(action);
      } catch (failure) {
        const known = actionFailures[messageOf(failure)];
        if (!known) console.error(`The capture could not ${action}:`, failure);
        error = known ?? 'sw_error';
      } finally {
        isPending = false;
        void paint();
      }
    },
    /** A new page, or the next act, makes what was said before untrue. */
    forgetError: () => void (error = ''),
    end() {
      clearInterval(timer);
      if (current === bar) current = undefined;
    },
  };
  current = bar;
  shell.channels.receive(barChannels.action, (sender, action) => void current?.act(sender, action));
  return bar;
}
