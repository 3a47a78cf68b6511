// What the owner says is written into the box. Whether it is sent stays their decision.
import type { BusinessCalls } from '../../../../../shared/channels.ts';
import { alertDialog } from '../../../../controls/dialogs.ts';
import { iconEl } from '../../../../look/icons.ts';
import { $, el } from '../../../../shared/element.ts';
import { microphoneProblem, openMicrophone } from '../../../../shared/microphone.ts';
import { minutesAndSeconds } from '../../../../shared/platform-time.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../../../shared/unsaved-work.ts';
import { qv2Here } from '../../../ground/businesses/index.ts';
import { nameControl } from '../../../../words/bound-texts.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { t } from '../../../../words/lookup.ts';
import { hideNotice, showNotice } from '../../../ground/layout/index.ts';
import { agentName, onPlace, place, stillHere } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { activityText, everySecond, setActivity } from '../../run/index.ts';
import { boxDraft, takeFocus } from '../box.ts';
import { drafts, keepInBox } from '../drafts.ts';

const longestMs = 120_000;
/** Less than this is a press and nothing said. */
const fewestBytes = 2000;

type Stage = 'idle' | 'starting' | 'recording' | 'transcribing';

let stage: Stage = 'idle';
let recorder: MediaRecorder | undefined;

const voiceButton = () => $<HTMLButtonElement>('btn-voice');

export function startVoiceNotes() {
  voiceButton().onclick = toggleVoiceNote;
  enter('idle');
  onPlace('left', stopRecording);
  onPlace('entered', () => enter('idle'));
  // a window that is out of sight must not go on listening
  document.addEventListener('visibilitychange', () => document.hidden && stopRecording());
}

export async function toggleVoiceNote() {
  if (stage === 'recording') return stopRecording();
  if (stage !== 'idle' || !place.agentId) return;
  const here = stillHere('conversation');
  const note = {
    id: crypto.randomUUID(),
    agentId: place.agentId,
    own: qv2Here(),
    add: drafts.addLater(),
    here,
  };
  enter('starting');
  try {
    const sound = await record(here);
    if (sound && sound.size >= fewestBytes) await transcribe({ ...note, sound });
  } catch (failure) {
    const why = microphoneProblem(failure) === 'missing' ? 'mic_missing' : 'mic_refused';
    if (here()) void alertDialog({ title: () => t('mic_denied'), body: () => t(why) });
  } finally {
    if (here()) enter('idle');
  }
}

const stopRecording = () => recorder?.stop();

/** Resolves when the recording has stopped. The microphone is released however that came. */
async function record(here: () => boolean): Promise<Blob | undefined> {
  const microphone = await openMicrophone();
  try {
    if (!here()) return undefined;
    const pieces: Blob[] = [];
    const own = (recorder = new MediaRecorder(microphone.stream, { mimeType: 'audio/webm;codecs=opus' }));
    own.ondataavailable = ({ data }) => pieces.push(data);
    own.start();
    enter('recording');

    const startedAt = Date.now();
    const time = voiceButton().appendChild(el('span', '', minutesAndSeconds(0)));
    const stopTicking = everySecond(() => (time.textContent = minutesAndSeconds(Date.now() - startedAt)));
    const limit = setTimeout(() => own.stop(), longestMs);
    await new Promise((resolve) => (own.onstop = resolve));
    stopTicking();
    clearTimeout(limit);
    return new Blob(pieces, { type: 'audio/webm' });
  } finally {
    microphone.release();
  }
}

/** What was said, until its words are in the box that it was said to. */
interface Note {
  id: string;
  agentId: string;
  own: BusinessCalls;
  sound: Blob;
  add(words: string): void;
  here(): boolean;
}

async function transcribe(note: Note) {
  const { agentId, own, sound, add, here } = note;
  const work: UnsavedWork = { name: () => t('voice_note'), waits: true };
  holdWork(work);
  if (here()) enter('transcribing');
  // during a run the line is the agent's, and the button alone shows the wait
  if (here() && !state.run.busy) setActivity(() => t('transcribing'));
  try {
    const { text } = await own.uploadAttachment(
      agentId,
      'voice-note.webm',
      sound.type,
      await sound.arrayBuffer(),
    );
    releaseWork(work);
    if (!text) return;
    if (!here()) return add(text);
    keepInBox({ text: [boxDraft().text, text].filter(Boolean).join('\n') });
    takeFocus();
  } catch (failure) {
    offerAgain(note, failure, work);
  } finally {
    if (here() && activityText() === t('transcribing')) setActivity('');
  }
}

/** The recording stays until then, wherever the owner is. */
function offerAgain(note: Note, failure: unknown, work: UnsavedWork) {
  const key = `voice ${note.id}`;
  const name = note.here() ? '' : agentName(note.agentId);
  showNotice(key, {
    title: () => [name, t('voice_failed')].filter(Boolean).join(' · '),
    body: () => friendlyError(failure),
    ...{ tone: 'bad', everywhere: true, closable: true },
    closed: () => releaseWork(work),
    actionLabel: () => t('request_retry'),
    async action() {
      hideNotice(key);
      releaseWork(work);
      await transcribe(note);
      if (note.here()) enter('idle');
    },
  });
}

function enter(next: Stage) {
  stage = next;
  const button = voiceButton();
  const recording = stage === 'recording';
  const label = () => t(recording ? 'voice_stop' : stage === 'transcribing' ? 'transcribing' : 'voice_note');
  button.disabled = !place.agentId;
  button.classList.toggle('recording', recording);
  button.replaceChildren(
    stage === 'transcribing' ? el('span', 'spinner') : iconEl(recording ? 'stop' : 'mic', 16),
  );
  nameControl(button, label);
}
