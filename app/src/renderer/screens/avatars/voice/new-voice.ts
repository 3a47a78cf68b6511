// The form for a new voice, made from a recording on this computer or from a part of it.
import { fill, h, repaint } from '../../host/index.ts';
import {
  button,
  field,
  input,
  isValidSegment,
  lengthOf,
  LONGEST_SAMPLE,
  pickFiles,
  type Child,
  type Segment,
} from '../../kits/making/index.ts';
import { check, group, hint } from '../editor/controls.ts';
import type { Editor } from '../editor/editor.ts';
import { endMedia } from '../../../shared/end-media.ts';
import { minutesAndSeconds } from '../../../shared/platform-time.ts';
import { openedOutside, site } from '../site.ts';
import { errorWords, t } from '../words.ts';
import { makeVoice } from './make-voice.ts';
import { isTooShort, LARGEST_RECORDING, recordingIssue, withChange, type Recording } from './recording.ts';

const TYPES = '.mp3,.wav,.m4a,.flac,.ogg,.oga,.webm';

const clock = (seconds: number) => minutesAndSeconds(Math.floor(seconds) * 1000);
const rounded = (seconds: number) => Math.round(seconds * 10) / 10;

export function newVoiceForm(editor: Editor) {
  const { ctx, open, library } = editor;
  const form = h('.ns-stack');
  const picker = h('.ns-stack');
  const facts = h('.ns-stack');
  const foot = h('.ns-stack');
  const player = h('audio', {
    controls: true,
    preload: 'metadata',
    ariaLabel: t('a:avatarCopy.voiceRecording'),
  });
  ctx.onLeave(() => endMedia(player));
  let played: File | undefined;
  let address = '';

  function changeRecording(change: Partial<Recording>) {
    const of = open();
    of.recording = withChange(of.recording, change);
    if (!('duration' in change)) of.voice = { code: '', stage: '' };
    editor.paint();
    paintFoot();
  }

  async function choose() {
    const file = await pickFiles(TYPES);
    if (!file || !ctx.alive) return;
    changeRecording({ file });
    paint();
  }

  /** Finds the length of a recording. If it is too long, a part has to be chosen. */
  async function measure(file: File) {
    played = file;
    if (address) URL.revokeObjectURL(address);
    player.src = address = ctx.objectUrl(file);
    const length = await lengthOf(player, file).catch(() => undefined);
    if (!ctx.alive || library.memory.open?.recording.file !== file) return;
    changeRecording({ duration: length ?? 0, isBroken: length === undefined });
    if (length && length > LONGEST_SAMPLE && !open().recording.segment)
      changeRecording({ segment: { start: 0, end: 60 } });
    paintPicker();
  }

  function segmentPart(segment: Segment): Child {
    const { duration } = open().recording;
    const summary = h('p.ns-faint', { role: 'status' });
    const now = { ...segment };
    const play = async () => {
      player.currentTime = now.start;
      player.ontimeupdate = () => {
        if (player.currentTime < now.end) return;
        player.pause();
        player.ontimeupdate = null;
      };
      await player.play().catch(() => (summary.textContent = t('a:avatarCopy.voiceSample.error.preview')));
    };
    const preview = button(t('ck_sample_play_part'), play, {
      kind: 'plain',
      icon: 'play',
      small: true,
    });
    function tell() {
      const isValid = isValidSegment(now, duration);
      preview.disabled = !isValid;
      summary.textContent = isValid
        ? t('ck_sample_part_chosen', {
            start: clock(now.start),
            end: clock(now.end),
            seconds: rounded(now.end - now.start),
          })
        : t('a:avatarCopy.voiceSample.error.invalid_selection');
    }
    function edge(key: 'start' | 'end', label: string) {
      const set = (box: HTMLInputElement, other: HTMLInputElement | undefined) => () => {
        now[key] = box.value === '' ? NaN : Number(box.value);
        if (other) other.value = box.value;
        tell();
        changeRecording({ segment: { ...now } });
      };
      const range = { min: 0, max: duration || undefined, step: 0.1, dir: 'ltr', value: String(now[key]) };
      const box = input({ type: 'number', ...range });
      const slider = duration ? input({ type: 'range', ...range, ariaLabel: label }) : undefined;
      box.oninput = set(box, slider);
      if (slider) slider.oninput = set(slider, box);
      return h('div', field(label, box), slider);
    }
    tell();
    return group(
      t('ck_sample_part'),
      hint(t(duration > LONGEST_SAMPLE ? 'ck_sample_part_needed' : 'a:avatarCopy.voiceSample.selectionHint')),
      h('.av-pair', edge('start', t('ck_sample_from')), edge('end', t('ck_sample_to'))),
      summary,
      h(
        '.ns-row',
        preview,
        duration > 0 &&
          duration <= LONGEST_SAMPLE &&
          button(t('a:avatarCopy.voiceSample.useWholeSample'), () => trim(undefined), { small: true }),
      ),
    );
  }
  function trim(segment: Segment | undefined) {
    changeRecording({ segment });
    paintPicker();
  }

  function paintPicker() {
    const { file, duration, isBroken, segment } = open().recording;
    if (file && file !== played) void measure(file);
    repaint(facts, () => {
      if (isBroken) return h('p.failure', { role: 'alert' }, t('a:avatarCopy.voiceSample.error.preview'));
      const told = duration > 0 && hint(t('ck_sample_length', { seconds: rounded(duration) }));
      if (isTooShort({ duration }))
        return [told, h('p.failure', { role: 'alert' }, t('a:avatarCopy.voiceSample.error.sample_duration'))];
      if (segment) return [told, segmentPart(segment)];
      const end = Math.min(60, duration ? Math.floor(duration * 10) / 10 : 60);
      return [
        told,
        h(
          '.ns-row',
          button(t('ck_sample_choose_part'), () => trim({ start: 0, end }), {
            kind: 'plain',
            small: true,
          }),
        ),
      ];
    });
    fill(picker, file && [player, facts]);
  }

  function paintFoot() {
    const of = open();
    const { recording, voice, avatar } = of;
    const { isVoiceUncertain } = avatar.runtime;
    const alert = (text: string) => h('p.failure', { role: 'alert' }, text);
    const isLarge = !!recording.file && recording.file.size > LARGEST_RECORDING;
    repaint(foot, () => [
      !editor.name().trim() && hint(t('a:avatarCopy.voiceNeedsAvatarName')),
      isVoiceUncertain && alert(t('a:avatarCopy.voice_confirmation_required')),
      isLarge && voice.code !== 'voice_file_too_large' && alert(t('a:avatarCopy.voice_file_too_large')),
      voice.code && alert(errorWords(voice.code, voice.failure)),
      voice.code === 'provider_payment_required' &&
        h(
          '.ns-row',
          button(t('a:avatarCopy.openTavusAccount'), () => openedOutside(ctx, site.providerConsole), {
            icon: 'external',
            small: true,
          }),
        ),
      voice.stage && hint(t(`a:avatarCopy.${voice.stage}`)),
      voice.notice && h('p.ck-ok', { role: 'status' }, t(voice.notice)),
      h(
        '.ns-row',
        button(
          t(voice.stage ? `a:avatarCopy.${voice.stage}` : 'a:avatarCopy.createVoice'),
          () => makeVoice(editor),
          {
            kind: 'plain',
            icon: 'mic',
            disabled:
              !!voice.stage || isVoiceUncertain || !editor.name().trim() || !!recordingIssue(recording),
          },
        ),
      ),
    ]);
  }

  function paint() {
    const { recording } = open();
    const name = input({
      name: 'voice_draft_name',
      maxLength: 100,
      value: recording.name,
      oninput: () => changeRecording({ name: name.value }),
    });
    repaint(form, () => [
      hint(t('a:avatarCopy.newVoiceHelp')),
      field(t('a:avatarCopy.personalVoiceName'), name),
      group(
        t('a:avatarCopy.voiceRecording'),
        h(
          '.ns-row',
          button(
            t(recording.file ? 'a:avatarCopy.replaceRecording' : 'a:avatarCopy.chooseRecording'),
            choose,
            {
              kind: 'plain',
              icon: 'file',
            },
          ),
        ),
        recording.file &&
          h(
            'p.ns-faint',
            { role: 'status' },
            `${t('a:avatarCopy.recordingSelected')}: `,
            h('bdi', recording.file.name),
            `. ${t('a:avatarCopy.recordingPendingHelp')}`,
          ),
      ),
      picker,
      hint(t('ck_sample_privacy')),
      check('voice_consent', t('ck_sample_consent'), recording.hasConsent, (isOn) =>
        changeRecording({ hasConsent: isOn }),
      ),
      foot,
    ]);
    paintPicker();
    paintFoot();
  }

  return {
    node() {
      const { recording, voice } = open();
      paint();
      return h(
        'details.av-fold.ns-card',
        { dataset: { fold: 'new-voice' }, open: !!(recording.file || voice.code || voice.notice) },
        h('summary', t('a:avatarCopy.newVoice')),
        form,
      );
    },
    update: () => library.memory.open && paintFoot(),
  };
}
