// One live conversation: a socket carries the owner's voice to the platform, and spoken answers with their words back.
import type { CoreLiveTicket } from '../../../../shared/records/screen.ts';
import { rootMeanSquare, type Microphone } from '../../../shared/microphone.ts';
import { asNumber, asRecord, asText } from '../../host/index.ts';
import { b64ToPcm, joined, pcmToB64, resampler } from './pcm.ts';
import { openPlayback } from './playback.ts';
import type { LiveMessage } from './voice.ts';

const READY_WITHIN_MS = 10_000;
/** The shortest piece of sound that is sent: 100 ms, in samples. */
const LEAST_SENT = 2400;
/** The longest sound that is held back while the platform isn't ready: 2 s, in samples. */
const MOST_HELD = 48_000;
/** While an answer is played, quieter sound from the microphone is taken for its echo and sent as silence. */
const SPEAKS_UP = 0.06;

interface Events {
  ready(): void;
  /** Called when the platform can't hold a live conversation. The owner is then recorded instead. */
  unavailable(): void;
  /** Called when the connection is gone. */
  closed(wasReady: boolean): void;
  ended(reason: string): void;
  hearing(): void;
  /** What the owner says, as far as it is understood yet. */
  heardSoFar(words: string): void;
  heardOut(): void;
  heard(words: string): void;
  sayingSoFar(words: string): void;
  said(words: string): void;
  delegate(request: string): void;
  level(level: number): void;
}

export type LiveSession = ReturnType<typeof openLiveSession>;

export function openLiveSession(
  { url, ticket }: CoreLiveTicket,
  microphone: Microphone,
  { lang, isVoiceOn }: { lang: string; isVoiceOn(): boolean },
  events: Events,
) {
  const playback = openPlayback();
  const socket = new WebSocket(url);
  let isReady = false;
  let isClosed = false;
  /** The number of the answer that is being spoken; -1 if there is none. */
  let turn = -1;
  let heard = '';
  let saying = '';
  let held: Float32Array[] = [];
  let heldCount = 0;

  // a blocked socket fires an error but no close, and a silent one fires nothing, so there is a time limit
  const patience = setTimeout(lose, READY_WITHIN_MS);
  socket.onopen = () => send({ type: 'start', lang, ticket });
  socket.onclose = socket.onerror = lose;
  socket.onmessage = ({ data }) => {
    if (isClosed) return;
    let message: Record<string, unknown>;
    try {
      message = asRecord(JSON.parse(String(data)));
    } catch {
      return;
    }
    hear(message);
  };

  function lose() {
    if (isClosed) return;
    const wasReady = isReady;
    stop();
    events.closed(wasReady);
  }

  const send = (message: object) => {
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
  };

  function hush() {
    playback.hush();
    turn = -1;
  }

  function hear(message: Record<string, unknown>) {
    const text = asText(message.text);
    const isOfTurn = turn >= 0 && asNumber(message.turn) === turn;
    switch (message.type) {
      case 'ready':
        clearTimeout(patience);
        isReady = true;
        return events.ready();
      case 'unavailable':
        stop();
        return events.unavailable();
      case 'ended':
        stop();
        return events.ended(asText(message.reason));
      case 'hearing':
        hush();
        heard = '';
        return events.hearing();
      case 'heard_delta':
        return events.heardSoFar((heard += text));
      case 'heard_end':
        return events.heardOut();
      case 'heard':
        heard = '';
        return events.heard(text);
      case 'say_start':
        turn = asNumber(message.turn);
        saying = '';
        return;
      case 'say_delta':
        if (isOfTurn) events.sayingSoFar((saying += text));
        return;
      case 'say':
        return events.said(isOfTurn ? text : '');
      case 'audio': {
        if (!isOfTurn || !isVoiceOn()) return;
        const samples = b64ToPcm(asText(message.audio));
        if (samples.length) playback.play(samples);
        return;
      }
      case 'interrupt':
        return hush();
      case 'latency': {
        const page = window as { __coreLatency?: number[] };
        (page.__coreLatency ??= []).push(asNumber(message.first_audio_s));
        return;
      }
      case 'delegate':
        return events.delegate(asText(message.request));
    }
  }

  async function capture() {
    let resample: ReturnType<typeof resampler> | undefined;
    await microphone.capture((block, rate) => {
      if (isClosed) return;
      const level = rootMeanSquare(block);
      events.level(level);
      const isEcho = playback.isPlaying() && level <= SPEAKS_UP;
      resample ??= resampler(rate);
      const samples = resample(isEcho ? new Float32Array(block.length) : block);
      held.push(samples);
      heldCount += samples.length;
      const isOpen = isReady && socket.readyState === WebSocket.OPEN;
      if (isOpen && heldCount >= LEAST_SENT) send({ type: 'audio', audio: pcmToB64(joined(held)) });
      else if (heldCount <= MOST_HELD) return;
      held = [];
      heldCount = 0;
    });
  }

  function stop() {
    if (isClosed) return;
    isClosed = true;
    clearTimeout(patience);
    send({ type: 'stop' });
    socket.onclose = socket.onerror = null;
    socket.close();
    microphone.release();
    playback.end();
  }

  return {
    capture,
    stop,
    hush,
    isReady: () => isReady && !isClosed,
    tell: (message: LiveMessage) => send(message),
  };
}
