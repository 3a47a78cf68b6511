// The owner's voices, at most five.
import { button, errorNote, fill, h, note } from '../kits/making/index.ts';
import { repaint } from '../host/index.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { newVoice } from './new-voice.ts';
import { MAX_VOICES, type Studio, type Voice } from './studio.ts';
import { problem, W } from './words.ts';

export function library(studio: Studio): HTMLElement {
  const { state, ctx } = studio;
  const card = h('section.vo-card', { ariaLabel: W('voiceStudio.voices') });
  const changed = whenDifferent();

  async function remove(voice: Voice) {
    const word = W('voiceStudio.remove');
    if (await ctx.confirmDo(W('voiceStudio.removeTitle'), W('voiceStudio.removeBody'), word))
      await studio.remove(voice);
  }
  const statusWord = (status: string) =>
    status === 'ready' || status === 'verification_required'
      ? W(`voiceStudio.${status}`)
      : W('voiceStudio.creatingStatus');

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
        h('span', { dir: 'auto' }, voice.name),
        h('span.ns-faint', statusWord(voice.status)),
      ),
      button('', () => remove(voice), {
        icon: 'trash',
        title: W('voiceStudio.remove'),
        small: true,
        disabled: !state.isConfigured,
      }),
    );

  function list() {
    const { voices, isLoading, failure } = state;
    if (isLoading) return h('p.load-note', { role: 'status' }, h('span.spinner'), W('voiceStudio.loading'));
    if (voices.length) return h('ul.vo-voices', voices.map(row));
    return !failure && h('.empty', h('strong', W('voiceStudio.empty')), h('p', W('voiceStudio.emptyBody')));
  }

  function update() {
    changed({ ...state, failure: String(state.failure ?? '') }, () =>
      repaint(card, () => {
        const { voices, isConfigured, isLoading, failure } = state;
        const chosen = studio.chosen();
        return [
          h(
            '.ns-row',
            h('h3', W('voiceStudio.voices')),
            (voices.length > 0 || !(isLoading || failure)) &&
              h('span.ns-badge', `${voices.length}/${MAX_VOICES}`),
          ),
          h('p.ns-faint', W('voiceStudio.private')),
          !isConfigured && note(W('voiceStudio.unavailableBody'), 'warn'),
          !!failure && errorNote(failure, studio.load, W('voiceStudio.loadFailed')),
          list(),
          chosen &&
            chosen.status !== 'ready' &&
            note(
              chosen.status === 'verification_required'
                ? W('voiceStudio.verificationHelp')
                : problem('clone_unknown'),
              'warn',
            ),
          button(W('voiceStudio.newVoice'), () => newVoice(studio), {
            icon: 'plus',
            kind: 'plain',
            disabled: !isConfigured || isLoading || voices.length >= MAX_VOICES,
          }),
        ];
      }),
    );
  }
  studio.onPaint(update);
  fill(card);
  update();
  return card;
}
