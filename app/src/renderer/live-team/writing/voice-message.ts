// Dictation: what the owner says becomes text in the box, and the owner sends it. Only for this page on the platform's
// site: in the app the page gets no microphone, and the chat has its own dictation.
import { h } from '../../shared/h.ts';
import { hasMicrophoneAccess, openMicrophone } from '../../shared/microphone.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { minutesAndSeconds } from '../../shared/platform-time.ts';
import { fieldsOf } from '../live-model/records.ts';
import { convLocal, desktop } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { failureWords } from '../page/platform-access.ts';
import { str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { readByPlatform } from './message-files.ts';

const LONGEST = 120_000;
/** A recording with fewer bytes than this was made by accident, and is dropped. */
const SMALLEST = 2000;

interface Box {
  ta: HTMLTextAreaElement;
  who(): string;
  focus(): void;
}

/** The page's recording; there is never more than one. */
let current: { box: Box; stop(keep: boolean): void } | undefined;
let isStarting = false;

const canSpeak = () => !desktop && !convLocal() && hasMicrophoneAccess() && 'MediaRecorder' in globalThis;

/** Stops the recording of a box that has closed, or is open on another agent now. */
export function voxCancel(box: Box | undefined) {
  if (box && current?.box === box) current.stop(false);
}

export function voxButton(box: Box) {
  const button = h('button.ghost.tiny-btn.vox', { type: 'button', hidden: !canSpeak() }, ico('mic'));
  let reading = 0;
  function paint(recordedFor?: number) {
    const isRecording = recordedFor !== undefined;
    button.ariaPressed = String(isRecording);
    button.ariaBusy = String(!isRecording && reading > 0);
    button.title = button.ariaLabel = isRecording
      ? t('vx_stop', { s: minutesAndSeconds(recordedFor) })
      : t(reading ? 'vx_reading' : 'vx_btn');
  }
  paint();
  button.onclick = () => (current?.box === box ? current.stop(true) : void start());

  async function start() {
    const agentId = box.who();
    if (!agentId || current || isStarting) return;
    isStarting = true;
    const microphone = await openMicrophone().catch(() => undefined);
    isStarting = false;
    if (!microphone) return toast(t('vx_denied'));
    if (box.who() !== agentId) return microphone.release();
    const recorder = new MediaRecorder(microphone.stream);
    const pieces: Blob[] = [];
    let isKept = true;
    const began = Date.now();
    const clock = setInterval(() => {
      const lasts = Date.now() - began;
      paint(lasts);
      if (lasts > LONGEST) current?.stop(true);
    }, 500);
    recorder.ondataavailable = ({ data }) => void (data.size && pieces.push(data));
    recorder.onstop = () => {
      clearInterval(clock);
      microphone.release();
      current = undefined;
      paint();
      const recording = new Blob(pieces, { type: recorder.mimeType || 'audio/webm' });
      if (isKept && box.who() === agentId && recording.size > SMALLEST) void read(agentId, recording);
    };
    current = {
      box,
      stop(keep) {
        isKept = keep;
        if (recorder.state !== 'inactive') recorder.stop();
      },
    };
    recorder.start();
    paint(0);
  }

  async function read(agentId: string, recording: Blob) {
    reading++;
    paint();
    const hasWaited = ownerWaits({ inWindow: true });
    try {
      const form = new FormData();
      form.append('file', recording, nameOf(recording.type));
      const answer = fieldsOf(await readByPlatform(agentId, form, 240_000));
      const words = str('transcript' in answer ? answer.transcript : answer.text);
      if (!words) throw new Error('nothing was said');
      if (box.who() === agentId) write(words);
      if (box.who() === agentId && hasWaited()) box.focus();
    } catch (failure) {
      if (failureWords(failure, 'x')) toast(t('vx_fail'));
    }
    reading--;
    paint();
  }

  function write(words: string) {
    box.ta.value = [box.ta.value.trim(), words].filter(Boolean).join(' ');
    box.ta.dispatchEvent(new Event('input', { bubbles: true }));
  }
  return button;
}

function nameOf(type: string) {
  if (/mp4|aac|m4a/.test(type)) return 'voice.m4a';
  return type.includes('ogg') ? 'voice.ogg' : 'voice.webm';
}
