// The Core's voice: answers read aloud, a live conversation, and a recording where no live conversation is possible.
import { iconEl } from '../../../look/icons.ts';
import {
  forSpeech,
  hasMicrophoneAccess,
  microphoneProblem,
  openMicrophone,
} from '../../../shared/microphone.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { fill, h, type ScreenContext } from '../../host/index.ts';
import type { Thread } from '../conversation/thread.ts';
import type { CoreNews } from '../news.ts';
import type { Calls, Manager } from '../routes.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import { levelMeter } from './level-meter.ts';
import { openLiveSession, type LiveSession } from './live-session.ts';
import { recordUtterance } from './recording.ts';
import { spokenAnswers } from './spoken-answers.ts';
import type { Voice } from './voice.ts';

interface Parts {
  ctx: ScreenContext;
  calls: Calls;
  thread: Thread;
  manager(): Manager | undefined;
}

export function openVoice({ ctx, calls, thread, manager }: Parts, news: CoreNews) {
  let live: LiveSession | undefined;
  let recording: ReturnType<typeof recordUtterance> | undefined;
  let isStarting = false;
  let level = 0;

  const spoken = spokenAnswers(
    ctx,
    () => live !== undefined,
    () => live?.hush(),
  );
  const meter = levelMeter(ctx, () => level);
  const button = h('button.ghost', { type: 'button', disabled: true, dataset: { act: 'speak' } });
  const notice = h('p.core-notice', { role: 'alert', hidden: true });

  const isListening = () => live !== undefined || recording !== undefined;

  function paint() {
    const name = t(isListening() ? 'stop' : 'speak');
    if (button.title !== name) {
      Object.assign(button, { title: name, ariaLabel: name, ariaPressed: String(isListening()) });
      fill(button, iconEl(isListening() ? 'stop' : 'mic', 18));
    }
    button.disabled = !manager();
    button.classList.toggle('hearing', thread.mode() === 'hearing');
    meter.show(isListening());
  }

  async function openMic() {
    const fail = (key: 'micNone' | 'micDenied') => {
      notice.hidden = false;
      fill(notice, h('strong', t(key)), ' ', key === 'micDenied' ? t('micHint') : null);
    };
    if (!hasMicrophoneAccess()) return void fail('micNone');
    try {
      const microphone = await openMicrophone(forSpeech);
      notice.hidden = true;
      microphone.whenGone(() => {
        fail('micNone');
        hangUp();
      });
      return microphone;
    } catch (failure) {
      const key = microphoneProblem(failure) === 'missing' ? 'micNone' : 'micDenied';
      fail(key);
      thread.setMode('error');
      thread.setStep(t(key));
      return undefined;
    }
  }

  /** Starts a live conversation. If there can be none, calls `record`: the owner is recorded instead. */
  async function startLive(record: () => unknown): Promise<void> {
    const ticket = await ctx.qv2.screen.coreLive().catch(() => undefined);
    if (ctx.signal.aborted) return;
    if (!ticket?.enabled || !ticket.url) return void (await record());
    const microphone = await openMic();
    if (!microphone) return;
    if (ctx.signal.aborted) return microphone.release();

    spoken.quiet();
    const own: LiveSession = openLiveSession(
      ticket,
      microphone,
      { lang: ctx.lang, isVoiceOn: spoken.isOn },
      {
        ready: () => thread.setMode('listening'),
        unavailable() {
          clearLive();
          void record();
        },
        closed(wasReady) {
          clearLive();
          if (wasReady) thread.setMode('idle');
          else void record();
        },
        ended(reason) {
          clearLive();
          backToIdle();
          if (reason !== 'replaced') thread.add('step', t('liveEnded'));
        },
        hearing() {
          thread.hear('');
          thread.setMode('hearing');
        },
        heardSoFar: thread.hear,
        heardOut: () => thread.setMode('thinking'),
        heard(words) {
          thread.hear('');
          thread.add('you', words, { full: plain(words) });
        },
        sayingSoFar(words) {
          thread.say(words);
          if (thread.mode() !== 'answering') thread.setMode('answering');
        },
        said(words) {
          thread.add('core', words);
          thread.setMode('listening');
        },
        delegate: (text) => news.spoken.tell({ text, isLive: true }),
        level: (now) => void (level = now),
      },
    );
    live = own;
    thread.setMode('connecting');
    try {
      await own.capture();
    } catch (failure) {
      console.warn('The microphone could not be followed', failure);
      if (live !== own) return;
      own.stop();
      clearLive();
      await record();
    }
  }

  function hangUp() {
    if (!live) return;
    live.stop();
    clearLive();
    backToIdle();
  }

  function clearLive() {
    live = undefined;
    level = 0;
    thread.hear('');
    paint();
  }

  /** Sets the mode back to "idle", unless a request is still being worked on. */
  function backToIdle() {
    if (!['delegating', 'thinking'].includes(thread.mode())) thread.setMode('idle');
  }

  /** Runs `start`. Until `start` is done, presses of the microphone button do nothing. */
  async function starting(start: () => Promise<unknown>) {
    isStarting = true;
    try {
      await start();
    } finally {
      isStarting = false;
    }
  }

  /** Resolves once the recording runs, or when none can begin. */
  async function startRecording() {
    const agent = manager();
    if (recording || !agent || ctx.signal.aborted) return;
    const microphone = await openMic();
    if (!microphone) return;
    if (ctx.signal.aborted) return microphone.release();
    recording = recordUtterance(ctx, microphone, {
      level: (now) => void (level = now),
      hearing: () => thread.setMode('hearing'),
    });
    news.recording.tell(true);
    thread.setMode('listening');
    void recording.sound.then((sound) => handOn(sound, agent));
  }

  async function handOn(sound: Blob | undefined, agent: Manager) {
    recording = undefined;
    level = 0;
    news.recording.tell(false);
    if (ctx.signal.aborted) return;
    if (!sound) {
      thread.setMode('idle');
      thread.add('error', t('noSpeech'));
      return;
    }
    thread.setMode('transcribing');
    try {
      const { text, transcript } = await calls.transcribe(agent.id, sound);
      if (!plain(text)) throw new Error('no words');
      news.spoken.tell({ text, shown: transcript || text });
    } catch {
      thread.setMode('error');
      thread.add('error', t('error'));
    }
  }

  button.onclick = async () => {
    if (isStarting) return;
    if (live) hangUp();
    else if (recording) recording.stop();
    else if (manager()) {
      const hasWaited = ownerWaits();
      // the owner can't write during a recording, so none begins if they have turned to something else meanwhile
      await starting(() => startLive(() => (hasWaited() ? starting(startRecording) : backToIdle())));
    }
  };
  ctx.onLeave(() => {
    live?.stop();
    recording?.stop();
  });
  paint();

  const voice: Voice = {
    speak: spoken.speak,
    quiet: spoken.quiet,
    isLive: () => live !== undefined,
    isReady: () => live?.isReady() ?? false,
    tell: (message) => live?.tell(message),
  };
  return { ...voice, paint, notice, before: [button, meter.node], after: spoken.button, level: () => level };
}
