// The voice of an avatar that was made from a photo: a stock one, one of the owner's, or a new one from a recording.
import { asText, fmtDate, h, repaint } from '../../host/index.ts';
import { button, icon, note, type Child } from '../../kits/making/index.ts';
import { hint } from '../editor/controls.ts';
import type { Editor } from '../editor/editor.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { t } from '../words.ts';
import { newVoiceForm } from './new-voice.ts';
import type { Preparation, VoiceState } from './preparation.ts';
import { voiceList } from './voice-list.ts';

const stateWords = {
  checking: ['voiceChecking', 'voiceCheckingHelp'],
  pending: ['voicePreparing', 'voicePreparingHelp'],
  ready: ['voiceReady', 'voiceReadyHelp'],
  failed: ['voiceFailed', 'voiceFailedHelp'],
  unavailable: ['voiceStatusUnavailable', 'voiceStatusUnavailableHelp'],
} as const satisfies Record<VoiceState, unknown>;

const clock = (time: string | number | undefined) => fmtDate(time, { hour: '2-digit', minute: '2-digit' });

export function voiceSection(editor: Editor, preparation: Preparation) {
  const { ctx, config, open, library } = editor;
  const seen = whenDifferent();
  const needs = whenDifferent();
  const chosen = h('.ns-stack');
  const list = voiceList(editor, preparation, paint);
  const form = newVoiceForm(editor);

  function statusBox(): Child {
    const told = preparation.observed();
    if (!told || told.voiceId !== config().voice_id) return null;
    const [title, help] = told.hasFailed
      ? (['voiceStatusCheckFailedTitle', 'voiceStatusCheckFailed'] as const)
      : stateWords[told.state];
    const started = told.state === 'pending' && clock(told.createdAt);
    return h(
      '.ns-card.av-voice-state',
      { role: 'status', dataset: { state: told.state } },
      h('strong', t(`a:avatarCopy.${title}`)),
      h('p', t(`a:avatarCopy.${help}`)),
      started && hint(t('a:avatarCopy.voicePreparationStartedAt', { time: started })),
      told.isPaused && hint(t('a:avatarCopy.voiceStatusPaused')),
      h(
        '.ns-row',
        told.checkedAt &&
          h('span.ns-faint', t('a:avatarCopy.voiceStatusCheckedAt', { time: clock(told.checkedAt) })),
        button(
          t(told.isChecking ? 'a:avatarCopy.voiceChecking' : 'a:avatarCopy.checkVoiceStatus'),
          preparation.recheck,
          { kind: 'plain', small: true },
        ),
      ),
    );
  }

  function paint() {
    if (!ctx.alive) return;
    const { voice_id, voice_name } = config();
    const id = asText(voice_id) || asText(voice_name);
    const name = preparation.observed()?.name || list.nameOf(id) || t('a:avatarCopy.savedFace');
    repaint(chosen, () => [
      id &&
        h(
          'p.ck-ok',
          { role: 'status' },
          icon('check', 14),
          ` ${t('a:avatarCopy.selectedVoice')}: `,
          h('bdi', name),
        ),
      statusBox(),
    ]);
    form.update();
  }

  return {
    draw(): Child {
      const { isConnected } = library.memory;
      paint();
      return h(
        'section.ns-stack',
        { ariaLabel: t('voice') },
        h('div', h('h3', t('voice')), hint(t('a:avatarCopy.voiceHelp'))),
        chosen,
        isConnected
          ? [!editor.isLocked() && form.node(), list.draw()]
          : note(t('a:avatarCopy.connection_required'), 'warn'),
      );
    },
    /** Called while the tab is shown, after a change outside the tab, such as a new state of the voice. */
    update() {
      seen(preparation.observed(), () => {
        paint();
        list.update();
      });
      needs([editor.name().trim(), open().voice, open().avatar.runtime.isVoiceUncertain], form.update);
    },
  };
}
