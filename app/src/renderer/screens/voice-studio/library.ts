// The list of the owner's voices, at most five.
import { button, errorNote, fill, h, note } from '../kits/making/index.ts';
import { repaint, waitingNote } from '../host/index.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { newVoice } from './new-voice.ts';
import { MAX_VOICES, type Studio, type Voice } from './studio.ts';
import { problem, t } from './words.ts';

export function library(studio: Studio): HTMLElement {
  const { state, ctx } = studio;
  const card = h('section.vo-card', { ariaLabel: t('w:voiceStudio.voices') });
  const changed = whenDifferent();

  async function remove(voice: Voice) {
    const word = t('w:common.delete');
    if (await ctx.confirmDo(t('w:voiceStudio.removeTitle'), t('w:voiceStudio.removeBody'), word))
      await studio.remove(voice);
  }
  const statusWord = (status: string) =>
    status === 'ready' || status === 'verification_required'
      ? t(`w:voiceStudio.${status}`)
      : t('w:voiceStudio.creatingStatus');

  const row = (voice: Voice) =>
    h(
      'li.vo-voice',
      { class: `vo-voice ${voice.id === state.selected ? 'chosen' : ''}` },
      h(
        'button',
        {
          type: 'button',
          ariaPressed: String(voice.id === state.selected),
          onclick: () => studio.choose(voice.id),
        },
        h('span', { dir: 'auto', 'data-row-name': '' }, voice.name),
        h('span.ns-faint', statusWord(voice.status)),
      ),
      button('', () => remove(voice), {
        icon: 'trash',
        title: t('w:common.delete'),
        small: true,
        disabled: !state.isConfigured,
      }),
    );

  function list() {
    const { voices, isLoading, failure } = state;
    if (isLoading) return waitingNote(t('w:voiceStudio.loading'));
    if (voices.length) return h('ul.vo-voices', voices.map(row));
    return (
      !failure && h('.empty', h('strong', t('w:voiceStudio.empty')), h('p', t('w:voiceStudio.emptyBody')))
    );
  }

  function update() {
    const isCreating = studio.isCreating();
    changed({ ...state, isCreating, failure: String(state.failure ?? '') }, () =>
      repaint(card, () => {
        const { voices, isConfigured, isLoading, failure } = state;
        const chosen = studio.chosen();
        return [
          h(
            '.ns-row',
            h('h3', t('w:voiceStudio.voices')),
            (voices.length > 0 || !(isLoading || failure)) &&
              h('span.ns-badge', `${voices.length}/${MAX_VOICES}`),
          ),
          h('p.ns-faint', t('w:voiceStudio.private')),
          !isConfigured && note(t('w:voiceStudio.unavailableBody'), 'warn'),
          !!failure && errorNote(failure, studio.load, t('w:voiceStudio.loadFailed')),
          list(),
          chosen &&
            chosen.status !== 'ready' &&
            note(
              chosen.status === 'verification_required'
                ? t('w:voiceStudio.verificationHelp')
                : problem('clone_unknown'),
              'warn',
            ),
          button(
            t(isCreating ? 'w:voiceStudio.creating' : 'w:voiceStudio.newVoice'),
            () => newVoice(studio),
            {
              icon: 'plus',
              kind: 'plain',
              disabled: isCreating || !isConfigured || isLoading || voices.length >= MAX_VOICES,
            },
          ),
        ];
      }),
    );
  }
  studio.onPaint(update);
  fill(card);
  update();
  return card;
}
