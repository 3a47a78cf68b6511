// A voice call with the realtime model. There is one call at a time, and a lost connection is tried again once.
import { forSpeech, openMicrophone, type Microphone } from '../../../shared/microphone.ts';
import { errorText, readFailure, type ScreenContext } from '../../host/index.ts';
import type { Calls, VoiceSession } from '../routes.ts';
import { t } from '../words.ts';
import { openConnection, type Connection } from './connection.ts';
import { modelEvents } from './model-events.ts';
import type { ToolCall } from './tool-call.ts';
import { openTranscript } from './transcript.ts';

export type Status = 'idle' | 'connecting' | 'listening' | 'speaking' | 'error';

/** Gives the model a tool's result. `onReply` runs when the owner speaks after the model has told the result. */
export type Answer = (output: string, onReply?: () => void) => void;

interface Events {
  /** The model's settings for the next call. */
  session(): VoiceSession;
  began(): void;
  toolCalled(call: ToolCall, answer: Answer): void;
  changed(): void;
  statusChanged(): void;
  transcriptChanged(): void;
}

const RETRY_MS = 1500;

/** An error whose message is a sentence for the owner. */
class Told extends Error {}

export function openCall(ctx: ScreenContext, calls: Calls, events: Events) {
  /** This element must be part of the page: only then the web view plays the sound without a click. */
  const sound = Object.assign(document.createElement('audio'), { autoplay: true });
  sound.setAttribute('playsinline', '');
  const transcript = openTranscript(events.transcriptChanged);

  /** Whether there is a call, from the moment of connecting. */
  let isOn = false;
  let status: Status = 'idle';
  let error = '';
  let isMuted = false;
  let needsUnlock = false;
  let hasRetried = false;
  let id = '';
  /** Identifies the latest start, end or loss of a call. Work that began before is dropped. */
  let current = {};
  let microphone: Microphone | undefined;
  let connection: Connection | undefined;

  function show(next: Status) {
    if (status === next) return;
    status = next;
    events.statusChanged();
  }

  function release() {
    current = {};
    connection?.close();
    microphone?.release();
    connection = microphone = undefined;
    sound.srcObject = null;
    needsUnlock = false;
  }

  function rest(next: Status, reason: string) {
    release();
    [isOn, status, error] = [false, next, reason];
    events.changed();
  }

  async function start({ isRetry = false } = {}) {
    if (isOn) return;
    release();
    const own = current;
    const isWanted = () => own === current && !ctx.signal.aborted;
    if (!isRetry) [isMuted, hasRetried] = [false, false];
    [isOn, status, error] = [true, 'connecting', ''];
    id = crypto.randomUUID();
    transcript.clear();
    events.began();
    events.changed();
    try {
      const { key, model } = await mintKey(events.session());
      if (!isWanted()) return;
      if (!key) throw new Told(t('err_no_token'));
      const opened = await openMicrophone(forSpeech).catch(() => {
        throw new Told(t('err_mic'));
      });
      if (!isWanted()) return opened.release();
      microphone = opened;
      opened.whenGone(() => microphone === opened && rest('error', t('err_mic')));
      hush();
      const line = (connection = connect(opened.stream));
      await line.negotiate(key, model);
    } catch (failure) {
      if (!isWanted()) return;
      console.error('[voice] start failed', failure);
      rest('error', failure instanceof Told ? failure.message : errorText(failure, t('err_start')));
    }
  }

  async function mintKey(session: VoiceSession) {
    try {
      return await calls.mintKey(session);
    } catch (failure) {
      const { status: code, message } = readFailure(failure);
      if (!code) throw failure;
      if (code === 401) throw new Told(t('err_sign_in'));
      const namesNoReason = !message || /-> \d+$/.test(message);
      throw new Told(namesNoReason ? t('err_mint', { status: code }) : message);
    }
  }

  function connect(heard: MediaStream) {
    const line: Connection = openConnection(ctx, heard, {
      voice: play,
      event: (event) => model.handleEvent(event),
      connected() {
        hasRetried = false;
        show('listening');
      },
      lost,
    });
    const model = modelEvents(
      ctx,
      { transcript, send: line.send, isOpen: line.isOpen },
      {
        status: show,
        toolCalled: (callId, call) =>
          events.toolCalled(call, (output, onReply) => void model.answerTool(callId, output, onReply)),
        failed(reason) {
          error = reason;
          events.statusChanged();
        },
      },
    );
    return line;
  }

  /** Called when the connection is lost. Tries a new call, but only once: if that call doesn't connect, it gives up. */
  function lost() {
    if (hasRetried) return rest('idle', t('disconnected'));
    hasRetried = true;
    rest('idle', t('reconnecting'));
    const own = current;
    ctx.later(RETRY_MS, () => own === current && start({ isRetry: true }));
  }

  function play(stream: MediaStream) {
    sound.srcObject = stream;
    void unlock();
  }

  async function unlock() {
    const own = current;
    const isRefused = await sound.play().then(
      () => false,
      (failure: unknown) => Object(failure).name === 'NotAllowedError',
    );
    if (own !== current || needsUnlock === isRefused) return;
    needsUnlock = isRefused;
    events.changed();
  }

  function hush() {
    for (const track of microphone?.stream.getAudioTracks() ?? []) track.enabled = !isMuted;
  }

  ctx.onLeave(release);

  return {
    sound,
    start: () => start(),
    /** Shows why no call is possible. */
    refuse: (reason: string) => rest('error', reason),
    /** Ends the call. Also cancels a call that is still connecting or about to be tried again. */
    end: () => rest('idle', error),
    toggleMute() {
      isMuted = !isMuted;
      hush();
      events.changed();
    },
    unlock,
    isOn: () => isOn,
    id: () => id,
    status: () => status,
    error: () => error,
    isMuted: () => isMuted,
    needsUnlock: () => needsUnlock,
    transcript: transcript.lines,
    /** How loud each pitch of the owner's voice is: undefined unless the model listens, silent while muted. */
    pitches: () => (status === 'listening' ? microphone?.pitches() : undefined),
  };
}
