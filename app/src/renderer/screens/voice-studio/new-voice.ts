// The dialog that makes a voice from one recording, uploaded or spoken. It keeps its content until the voice is made.
import { whileLocked } from '../../controls/locked-form.ts';
import { openMicrophone } from '../../shared/microphone.ts';
import { fixed } from '../../words/figures.ts';
import { mayDropTyped } from '../../controls/open-dialog.ts';
import { partOf } from '../host/index.ts';
import {
  button,
  field,
  fill,
  h,
  input,
  isValidSegment,
  lengthOf,
  LONGEST_SAMPLE,
  pickFiles,
  SHORTEST_SAMPLE,
} from '../kits/making/index.ts';
import { keepSample, LARGEST_SAMPLE, recordingName, waitingSample } from './sample.ts';
import type { Studio } from './studio.ts';
import { failureWords, problem, t } from './words.ts';

const TYPES = 'audio/mpeg,audio/wav,audio/x-wav,audio/mp4,audio/x-m4a,audio/webm,audio/ogg,audio/flac';

export function newVoice({ ctx, create, hearRefused, isCreating }: Studio) {
  const { ctx: life, leave } = partOf(ctx.host);
  const beginSample = life.newest();
  let file: File | undefined;
  let duration = 0;
  let segment = { start: 0, end: 0 };
  let isTrimmed = false;
  let recorder: MediaRecorder | undefined;

  const name = input({ maxLength: 80, placeholder: t('w:voiceStudio.namePlaceholder') });
  const consent = h('input', { type: 'checkbox' });
  const fileLine = h('p.ns-faint', { dir: 'auto' });
  const picker = h('.ns-stack');
  const failure = h('p.failure', { role: 'alert' });
  const player = h('audio', { preload: 'metadata' });
  const record = button('', toggleRecording, { kind: 'plain', icon: 'mic' });
  const recordLabel = record.appendChild(h('span', t('w:voiceStudio.record')));

  async function take(next: File) {
    failure.textContent = '';
    if (next.size > LARGEST_SAMPLE) {
      failure.textContent = problem('invalid_audio');
      return;
    }
    const isWanted = beginSample();
    file = next;
    keepSample(ctx.host, next);
    duration = 0;
    fileLine.textContent = next.name;
    fill(picker);
    player.src = life.objectUrl(next);
    try {
      const length = await lengthOf(player, next);
      if (!isWanted()) return;
      duration = length;
      segment = { start: 0, end: Math.min(length, LONGEST_SAMPLE) };
      isTrimmed = length > LONGEST_SAMPLE;
      paintPicker();
    } catch {
      if (isWanted()) failure.textContent = problem('preview');
    }
  }

  function paintPicker() {
    const seconds = Math.round(duration);
    const told = h('p.ns-faint', t('ck_sample_length', { seconds }));
    const trim = (isOn: boolean) => () => {
      isTrimmed = isOn;
      if (!isOn) segment = { start: 0, end: duration };
      paintPicker();
    };
    if (duration < SHORTEST_SAMPLE)
      return void fill(picker, told, h('p.ck-error', { role: 'alert' }, problem('sample_duration')));
    if (!isTrimmed)
      return void fill(
        picker,
        told,
        h('.ns-row', button(t('ck_sample_choose_part'), trim(true), { small: true, kind: 'plain' })),
      );
    const summary = h('p.ns-faint', { role: 'status' });
    const edge = (key: 'start' | 'end', label: string) => {
      const box = input({
        type: 'number',
        min: 0,
        step: 0.1,
        value: segment[key].toFixed(1),
        oninput() {
          segment[key] = Number(box.value) || 0;
          summarize();
        },
      });
      return field(label, box);
    };
    function summarize() {
      const { start, end } = segment;
      summary.textContent = isValidSegment(segment, duration)
        ? t('ck_sample_part_chosen', {
            start: fixed(start, 1),
            end: fixed(end, 1),
            seconds: fixed(end - start, 1),
          })
        : problem('invalid_selection');
    }
    function play() {
      player.currentTime = segment.start;
      player.ontimeupdate = () => player.currentTime >= segment.end && player.pause();
      return player.play().catch(() => {});
    }
    fill(
      picker,
      told,
      h('h3', t('ck_sample_part')),
      h('p.ns-faint', t(duration > LONGEST_SAMPLE ? 'ck_sample_part_needed' : 'w:voiceStudio.selectionHint')),
      h('.vo-pair', edge('start', t('ck_sample_from')), edge('end', t('ck_sample_to'))),
      summary,
      h(
        '.ns-row',
        button(t('ck_sample_play_part'), play, { small: true, kind: 'plain', icon: 'play' }),
        duration <= LONGEST_SAMPLE && button(t('w:voiceStudio.useWholeSample'), trim(false), { small: true }),
      ),
    );
    summarize();
  }

  async function toggleRecording() {
    if (recorder) return recorder.stop();
    failure.textContent = '';
    const microphone = await openMicrophone().catch(() => undefined);
    if (!microphone) {
      failure.textContent = problem('microphone');
      return;
    }
    if (life.signal.aborted) return microphone.release();
    const running = (recorder = new MediaRecorder(microphone.stream));
    submit.disabled = true; // the running recording must end before it can be used
    const begun = Date.now();
    const pieces: Blob[] = [];
    const tell = () => {
      const seconds = Math.floor((Date.now() - begun) / 1000);
      recordLabel.textContent = t('w:voiceStudio.recording', { seconds });
    };
    tell();
    const ends = [
      life.every(500, tell),
      life.later(LONGEST_SAMPLE * 1000, () => running.state !== 'inactive' && running.stop()),
      life.onLeave(() => running.state !== 'inactive' && running.stop()),
    ];
    running.ondataavailable = ({ data }) => void pieces.push(data);
    running.onstop = () => {
      recorder = undefined;
      submit.disabled = false;
      for (const end of ends) end();
      microphone.release();
      const type = running.mimeType || 'audio/webm';
      const spoken = new File(pieces, recordingName(type), { type });
      if (ctx.host.signal.aborted) return keepSample(ctx.host, spoken);
      if (life.signal.aborted) return;
      recordLabel.textContent = t('w:voiceStudio.record');
      void take(spoken);
    };
    running.start(); // record in one piece, so that the file states its length
  }

  function wrong() {
    if (!name.value.trim()) return 'invalid_name';
    if (!consent.checked) return 'consent_required';
    if (!file) return 'invalid_audio';
    if (duration && duration < SHORTEST_SAMPLE) return 'sample_duration';
    return isTrimmed && !isValidSegment(segment, duration) ? 'invalid_selection' : '';
  }

  async function make() {
    const code = wrong();
    failure.textContent = code && problem(code);
    if (code || !file) return;
    fill(submit, t('w:voiceStudio.creating'));
    choose.disabled = record.disabled = true; // another recording would be lost when the dialog closes
    const isMade = await opened.kept!.send(async () => {
      const part = isTrimmed ? segment : undefined;
      const isDone = await whileLocked(opened.node, () => create(file!, name.value.trim(), part));
      if (isDone) opened.close();
      return isDone;
    });
    if (isMade) return;
    choose.disabled = record.disabled = false;
    fill(submit, t('w:voiceStudio.create'));
  }

  async function pick() {
    const picked = await pickFiles(TYPES);
    if (picked) await take(picked);
  }
  const choose = button(t('w:voiceStudio.upload'), pick, { kind: 'plain', icon: 'file' });
  const submit = button(t('w:voiceStudio.create'), make, { kind: 'primary' });
  const opened = life.dialog({
    title: t('w:voiceStudio.newVoice'),
    mayClose: () =>
      isCreating() ||
      mayDropTyped(opened.node, { holdsMore: !!file || !!recorder || opened.kept!.isBegun() }),
    body: h(
      '.ns-stack.vo-new',
      field(t('name'), name),
      h('h3', t('w:voiceStudio.sample')),
      h('.ns-row', choose, record),
      fileLine,
      picker,
      player,
      h('p.ns-faint', t('w:voiceStudio.sampleHint')),
      h(
        'details',
        h('summary', t('w:voiceStudio.readSample')),
        h('p.vo-passage', t('w:voiceStudio.passage')),
      ),
      h('label.ck-check', consent, h('span', t('ck_sample_consent'))),
      h('p.ns-faint', t('ck_sample_privacy')),
      failure,
    ),
    actions: [button(t('cancel'), () => opened.close(), { kind: 'plain' }), submit],
    // the consent isn't kept: each recording needs its own consent
    keeps: { ...ctx.host.copyOf('voice'), fields: { name } },
  });
  const stopHearing = hearRefused((refused) => void (failure.textContent = failureWords(refused)));
  const waiting = waitingSample(ctx.host);
  if (waiting) void take(waiting);
  void opened.closed.then(() => {
    stopHearing();
    // closing the dialog deletes the recording, unless it is being sent: the platform may refuse it
    if (!ctx.host.signal.aborted && !isCreating()) keepSample(ctx.host);
    leave();
  });
}
