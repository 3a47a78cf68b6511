// Records a meeting with this computer's microphone and saves it in a notebook.
import { busyButton } from '../../../controls/busy-button.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { errorText, fill, fmtDate, h, setText } from '../../host/index.ts';
import type { Brain, NotebookLink } from '../brain.ts';
import { progressRow } from '../intake/batch.ts';
import { t } from '../words.ts';
import {
  clockText,
  keepPiece,
  keepRecording,
  recordedFile,
  saveRecording,
  waitingRecording,
  whenTranscribed,
  type Recording,
} from './recording.ts';
import { canRecord, soundRecorder } from './sound-recorder.ts';

const METER_MS = 200;

const defaultTitle = () => t('meeting_default_title', { when: fmtDate(new Date().toISOString()) });

/**
 * The panel that records. With `into`, recordings go into that notebook; otherwise the owner chooses one. `onSaved`
 * runs once a recording is in its notebook.
 */
export function recorderPanel(brain: Brain, into?: NotebookLink, onSaved?: () => unknown) {
  const { ctx, routes, library } = brain;
  const sound = soundRecorder({
    onState: showState,
    onPiece: (taken) => recording?.sound === taken && keepPiece(ctx, recording),
    onEnd: () => void finish(),
  });
  let recording: Recording | undefined;
  /** The recording that couldn't be sent. */
  let unsent: Recording | undefined;
  let stopMeter = () => {};

  const title = h('input', {
    dir: 'auto',
    maxLength: 120,
    placeholder: defaultTitle(),
    onchange() {
      if (!recording || sound.state() === 'inactive') return;
      recording.title = title.value.trim() || title.placeholder;
      keepRecording(ctx, recording, { isOver: false });
      kept.end();
    },
  });
  const target = h(
    'select',
    { onchange: () => void showTargets() },
    h('option', { value: 'new' }, t('rec_new_notebook')),
    h('option', { value: 'existing' }, t('rec_existing_notebook')),
  );
  const notebooks = h('select', { ariaLabel: t('notebook'), hidden: true });
  const clock = h('span.brain-clock', { role: 'timer' }, '00:00');
  const level = h('progress.brain-level', { max: 1, value: 0, ariaLabel: t('rec_level') });
  const line = h('p.ns-faint', { role: 'status' }, t('rec_ready'));
  const controls = h('.ns-row');
  const result = h('.ns-stack');

  async function showTargets() {
    notebooks.hidden = target.value !== 'existing';
    if (notebooks.hidden || notebooks.options.length) return;
    const all = library.held.notebooks.length
      ? library.held.notebooks
      : await routes.readNotebooks().catch(() => []); // without the list, the recording gets a new notebook
    fill(
      notebooks,
      all.map(({ id, title }) => h('option', { value: id }, title || id)),
    );
  }

  const control = (look: string, icon: string, text: string, act: () => unknown) => {
    const made = busyButton(look, '', act);
    made.append(iconEl(icon, 14), text);
    return made;
  };

  function showState() {
    const state = sound.state();
    const hadFocus = controls.contains(document.activeElement);
    const stop = () => control('danger', 'stop', t('rec_stop'), sound.stop);
    fill(
      controls,
      state === 'inactive' && control('primary', 'mic', t(recording ? 'rec_again' : 'rec_start'), start),
      state === 'recording' && [control('', 'pause', t('rec_pause'), sound.pause), stop()],
      state === 'paused' && [control('', 'play', t('resume'), sound.resume), stop()],
    );
    if (hadFocus) controls.querySelector('button')?.focus({ preventScroll: true });
    line.textContent = t(
      state === 'recording'
        ? 'rec_recording'
        : state === 'paused'
          ? 'rec_paused'
          : recording
            ? 'rec_stopped'
            : 'rec_ready',
    );
    if (state === 'inactive') stopMeter();
    showMeter();
  }

  function showMeter() {
    const time = clockText(sound.elapsed());
    setText(clock, time);
    // speech at a desk is quiet, so the meter shows it louder than it is
    level.value = sound.state() === 'recording' ? Math.min(1, sound.level() * 5) : 0;
  }

  async function start() {
    const isLeft = waitingRecording(ctx);
    if (isLeft && !(await ctx.confirm(t('confirm_discard_recording'), { ok: t('discard'), danger: true })))
      return;
    try {
      const taken = await sound.start(() => node.isConnected);
      if (!taken) return;
      title.placeholder = defaultTitle();
      const name = title.value.trim() || title.placeholder;
      recording = { sound: taken, ms: 0, title: name, notebook: into, isInRecorder: true };
      keepRecording(ctx); // deletes the previous recording, also on the disk
      keepRecording(ctx, recording, { isOver: false });
      kept.end(); // the typed title is no longer stored by itself, but with the recording
      brain.offerRecording();
      fill(result);
      showState();
      stopMeter();
      stopMeter = ctx.every(METER_MS, showMeter, { whileHidden: true });
    } catch {
      line.textContent = t('rec_no_mic');
    }
  }

  /** Copies the length, the title and the chosen notebook into the recording. */
  function describe(own: Recording) {
    own.ms = sound.elapsed();
    own.title = title.value.trim() || own.title;
    const chosen = notebooks.selectedOptions[0];
    if (!own.notebook && target.value === 'existing' && chosen)
      own.notebook = { id: chosen.value, title: chosen.text };
  }

  async function finish() {
    const own = recording;
    if (!own || ctx.signal.aborted) return;
    describe(own);
    keepRecording(ctx, own);
    if (own.sound.pieces.length) return save(own);
    forget();
    line.textContent = t('rec_empty');
  }

  function forget() {
    recording = undefined;
    keepRecording(ctx);
    showState();
  }

  /** Uploads a recording, perhaps one kept from an earlier visit. */
  async function save(own: Recording) {
    recording = own;
    own.isInRecorder = true;
    unsent = undefined;
    const file = recordedFile(own);
    const row = progressRow(file.name);
    // player and progress are one block, so that the next recording can replace both while this one is still being sent
    const told = h(
      '.ns-stack',
      h(
        '.ns-row',
        h('audio.ns-grow', { controls: true, src: ctx.objectUrl(file), ariaLabel: file.name }),
        h('span.ns-faint', clockText(own.ms)),
      ),
      row.node,
    );
    fill(result, told);
    try {
      const { notebook, source } = await saveRecording(brain, own, row);
      await whenTranscribed(brain, notebook.id, source, row);
      void library.reload();
      if (onSaved) return void onSaved();
      told.append(
        h(
          '.ns-row',
          button('primary', t('open_notebook'), () => brain.openNotebook(notebook)),
        ),
      );
    } catch (failure) {
      unsent = own;
      row.fail(errorText(failure, t('upload_failed')));
      row.node.append(busyButton('', t('request_retry'), () => save(own)));
      own.isInRecorder = node.isConnected;
      brain.offerRecording();
    }
  }

  // leaving the screen ends the recording, but keeps what was recorded
  ctx.onLeave(() => {
    const own = recording;
    if (!own || waitingRecording(ctx) !== own) return;
    if (sound.state() !== 'inactive') describe(own);
    sound.discard();
    own.isInRecorder = false;
    keepRecording(ctx, own);
    ctx.toast(t('recording_kept'));
  });

  const form = h(
    '.ns-card.ns-stack',
    h('label.field', h('span', t('title')), title),
    into
      ? h('p.muted', t('rec_into', { name: into.title || t('untitled') }))
      : h('label.field', h('span', t('rec_target')), target),
    !into && notebooks,
    h('.ns-row', clock, level),
    line,
    controls,
    result,
  );
  const kept = keepFields(form, {
    ...ctx.copyOf('recording', into?.id),
    ...{ isRecord: false, fields: { title, target } },
  });
  const node = canRecord() ? form : h('p.empty', t('rec_unsupported'));
  showState();
  return {
    node,
    isBusy: () => sound.state() !== 'inactive',
    discard() {
      sound.discard();
      forget();
    },
    save,
    /** Call this when the panel is closed: a recording that wasn't sent is then offered at the top of the screen. */
    letGo() {
      if (unsent) unsent.isInRecorder = false;
      brain.offerRecording();
    },
  };
}
