// The foot of the editor: the result of the last action, what still prevents publishing, and the buttons.
import { h } from '../../host/index.ts';
import { button, icon, livePart, type Child } from '../../kits/making/index.ts';
import { openedOutside, site } from '../site.ts';
import { makeVoice } from '../voice/make-voice.ts';
import type { Preparation } from '../voice/preparation.ts';
import { errorWords, t, type AvatarWord } from '../words.ts';
import type { Editor } from './editor.ts';

export function editorFooter(editor: Editor, preparation: Preparation, openMinutes: () => unknown) {
  const { ctx, open, config, library } = editor;
  const { memory } = library;
  const hasRecording = () => config().source === 'image' && !!open().recording.file;

  const publish = () => (hasRecording() ? makeVoice(editor) : editor.publish());

  function trouble(): Child {
    const { problem } = open();
    if (!problem) return null;
    const { code, failure, fields } = problem;
    const isOfInteractions = fields.some((field) => field.startsWith('interaction'));
    const text =
      code === 'validation_error' && isOfInteractions
        ? t('a:interactionCopy.interaction_invalid')
        : errorWords(code, failure);
    return h(
      '.ns-row',
      h('p.failure.ns-grow', { role: 'alert', dataset: { code } }, text),
      code === 'provider_payment_required' &&
        !memory.isManaged &&
        button(t('a:avatarCopy.openTavusAccount'), () => openedOutside(ctx, site.providerConsole), {
          kind: 'plain',
          icon: 'external',
          small: true,
        }),
      code === 'avatar_minutes_required' && minutes(),
    );
  }
  const minutes = () =>
    button(t('a:minutesCopy.title'), openMinutes, { kind: 'plain', icon: 'clock', small: true });

  function awaitedVoice(): Child {
    if (!preparation.isAwaited()) return null;
    const { state, hasFailed, isPaused, isChecking } = preparation.observed()!;
    const told: AvatarWord = hasFailed
      ? 'a:avatarCopy.voiceStatusCheckFailed'
      : state === 'failed'
        ? 'a:avatarCopy.voice_creation_failed'
        : state === 'pending'
          ? 'a:avatarCopy.voicePendingActivation'
          : state === 'unavailable'
            ? 'a:avatarCopy.voiceStatusUnavailableHelp'
            : 'a:avatarCopy.voiceCheckBeforeActivation';
    const mayCheck = hasFailed || isPaused || state === 'unavailable';
    return h(
      '.ns-row',
      h('p.ns-grow', { role: 'status' }, t(told)),
      mayCheck &&
        button(t('a:avatarCopy.checkVoiceStatus'), preparation.recheck, {
          kind: 'plain',
          small: true,
          disabled: isChecking,
        }),
    );
  }

  function actions(): Child {
    const { isBusy, avatar, voice } = open();
    const isRivedo = editor.isRivedo();
    const isNamed = !!editor.name().trim();
    const isThere = isRivedo ? memory.hasRivedo : memory.isConnected;
    const publishing = isRivedo
      ? t('a:avatarCopy.publish')
      : t(hasRecording() ? 'a:avatarCopy.createVoice' : 'a:avatarCopy.publish');
    const working = voice.stage ? t(`a:avatarCopy.${voice.stage}`) : t('a:avatarCopy.working');
    const act = (name: string, label: string, work: () => unknown, options: Parameters<typeof button>[2]) => {
      const made = button(label, work, options);
      made.dataset.act = name;
      return made;
    };
    return h(
      '.ns-row.ns-end',
      avatar.runtime.status === 'active' &&
        act('pause', t('pause'), editor.pause, {
          kind: 'plain',
          icon: 'pause',
          disabled: isBusy,
        }),
      act('save', isBusy ? t('a:avatarCopy.working') : t('save'), editor.save, {
        kind: 'plain',
        disabled: isBusy || !isNamed,
      }),
      act('publish', isBusy ? working : publishing, publish, {
        kind: 'primary',
        disabled: isBusy || !isThere || !isNamed || preparation.isAwaited(),
      }),
    );
  }

  return livePart(
    'av-footer',
    () => {
      const { isBusy, avatar, problem, notice, voice } = open();
      const { isManaged, isConnected, hasRivedo } = memory;
      return [
        [isBusy, avatar.runtime.status, problem, notice, voice.stage],
        [isManaged, isConnected, hasRivedo],
        [editor.isRivedo(), !!editor.name().trim(), hasRecording()],
        preparation.isAwaited() && preparation.observed(),
      ];
    },
    () => [
      trouble(),
      open().notice && h('p.ck-ok', { role: 'status' }, icon('check', 14), ' ', t(open().notice!)),
      awaitedVoice(),
      open().avatar.runtime.status === 'needs_minutes' &&
        h('.ns-row', h('p.ns-grow', { role: 'status' }, t('a:avatarCopy.needs_minutes')), minutes()),
      h('p.ns-faint', t(editor.isRivedo() ? 'a:rivedoCopy.publishNotice' : 'a:avatarCopy.publishNotice')),
      actions(),
    ],
  );
}
