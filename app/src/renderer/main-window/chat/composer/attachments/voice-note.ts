// Records the owner's voice and writes the words into the text box. The owner still decides whether to send them.
import { alertDialog } from '../../../../controls/dialogs.ts';
import { iconEl } from '../../../../look/icons.ts';
import { $, el } from '../../../../shared/element.ts';
import { microphoneProblem, openMicrophone } from '../../../../shared/microphone.ts';
import { minutesAndSeconds } from '../../../../shared/platform-time.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../../../shared/unsaved-work.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { nameControl } from '../../../../words/bound-texts.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { joined } from '../../../../words/figures.ts';
import { t } from '../../../../words/lookup.ts';
import { hideNotice, showNotice } from '../../../ground/layout/index.ts';
import { agentName, onPlace, place, stillHere } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { activityText, everySecond, setActivity } from '../../run/index.ts';
import { takeFocus } from '../box.ts';
import { editLater } from '../drafts.ts';

const longestMs = 120_000;
/** A recording with fewer bytes than this was made by accident. */
const fewestBytes = 2000;

type Stage = 'idle' | 'starting' | 'recording' | 'transcribing';

let stage: Stage = 'idle';
let recorder: MediaRecorder | undefined;
/** False if the owner has stopped, or left, before the microphone was ready. */
let isWanted = false;

const voiceButton = () => $<HTMLButtonElement>('btn-voice');

export function startVoiceNotes() {
  voiceButton().onclick = toggleVoiceNote;
  enter('idle');
  onPlace('left', stopRecording);
  onPlace('entered', () => enter('idle'));
  document.addEventListener('visibilitychange', () => document.hidden && stopRecording());
}

export async function toggleVoiceNote() {
  if (stage === 'starting') return void (isWanted = !isWanted);
  if (stage === 'recording') return stopRecording();
  if (stage !== 'idle' || !place.agentId) return;
  const here = stillHere('conversation');
  const write = writer(here);
  isWanted = true;
  enter('starting');
  try {
    const sound = await record(here);
    if (!sound || sound.size < fewestBytes) return;
    if (here()) enter('transcribing');
    await write(sound);
  } catch (failure) {
    const why = microphoneProblem(failure) === 'missing' ? 'mic_missing' : 'mic_refused';
    if (here()) void alertDialog({ title: () => t('mic_denied'), body: () => t(why) });
  } finally {
    if (here()) enter('idle');
  }
}

function stopRecording() {
  isWanted = false;
  recorder?.stop();
}

/** Records the owner's voice. Resolves when the recording has stopped. The microphone is always released. */
async function record(here: () => boolean): Promise<Blob | undefined> {
  const microphone = await openMicrophone();
  try {
    if (!here() || !isWanted) return undefined;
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

/** Writes the words into the draft in which recording began. If that fails, the recording is kept for another try. */
function writer(here: () => boolean) {
  const [{ agentId }, own, edit] = [place, qv2OfOpenBusiness(), editLater()];
  const notice = `voice ${crypto.randomUUID()}`;
  const work: UnsavedWork = { name: () => t('voice_note'), outlivesScreens: true };

  return async function write(sound: Blob): Promise<void> {
    holdWork(work);
    // shows the progress in the line under the conversation, unless that line is saying what the agent does
    if (here() && !state.run.busy) setActivity(() => t('transcribing'));
    try {
      const bytes = await sound.arrayBuffer();
      const { text: said } = await own.uploadAttachment(agentId, 'voice-note.webm', sound.type, bytes);
      hideNotice(notice);
      releaseWork(work);
      if (said && edit(({ text }) => ({ text: [text, said].filter(Boolean).join('\n') }))) takeFocus();
    } catch (failure) {
      const name = agentName(agentId); // names the agent, as the notice stays visible when another agent is opened
      showNotice(notice, {
        title: () => joined(name, t('voice_failed')),
        body: () => friendlyError(failure),
        ...{ tone: 'bad', everywhere: true, closable: true },
        closed: () => releaseWork(work),
        actionLabel: () => t('request_retry'),
        action: () => write(sound),
      });
    } finally {
      if (here() && activityText() === t('transcribing')) setActivity('');
    }
  };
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
