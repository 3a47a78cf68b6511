// The bar above the captured application, which shows the state of the capture and receives the owner's clicks.
import { inTime } from '../foundation/in-time.ts';
import { currentLang } from '../settings/main-words.ts';
import { captureFailureWord, pauseFailure } from '../shared/capture-failure.ts';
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

interface ControlBarOptions {
  getState(): Promise<CaptureStatus>;
  onAction(action: Exclude<BarAction, 'reload'>): Promise<unknown>;
  theme: string;
}

type ControlBar = ReturnType<typeof makeControlBar>;

/** The bar that was made last, which receives the clicks. */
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
      /** Whether the owner is already doing something about the reason for the pause. */
      const isDealtWith = isPending || source.mode === 'login';
      const failure = status && !isDealtWith ? pauseFailure(status) : '';
      const hindrance = source.mode === 'login' ? source.hindrance : '';
      const trouble = source.loadFailed ? 'source_load_failed' : hindrance || failure;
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
        hindered: hindrance !== '',
        error: error || (trouble && captureFailureWord(trouble)),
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
      // works at any time, even while another action is running
      if (action === 'back') return void (await onAction(action));
      if (isPending) return;
      isPending = true;
      error = '';
      void paint();
      try {
        if (action === 'reload') source.view.reload();
        else await onAction(action);
      } catch (failure) {
        error = captureFailureWord(messageOf(failure));
        if (error === 'sw_error') console.error(`The capture could not ${action}:`, failure);
      } finally {
        isPending = false;
        void paint();
      }
    },
    /** Call this when a new page has loaded, since the error was about the previous page. */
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
