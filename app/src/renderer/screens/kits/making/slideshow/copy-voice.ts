// The dialog that takes a writing style from a text that the owner likes.
import { whileLocked } from '../../../../controls/locked-form.ts';
import { sayFailed } from '../../../../controls/failure-lines.ts';
import { h } from '../../../host/index.ts';
import { button, field, input, textarea } from '../elements.ts';
import type { Maker } from './maker.ts';
import { failureWords, t } from './words.ts';

export function copyVoice({ ctx, routes, state, paint }: Maker) {
  const name = input({ placeholder: t('cr_gr_sx_clone_name_ph') });
  const text = textarea({ rows: 9, maxLength: 8000, placeholder: t('cr_gr_sx_clone_text_ph') });
  const failure = h('p.failure', { role: 'alert' });

  async function extract() {
    failure.textContent = text.value.trim() ? '' : t('cr_gr_sx_clone_need_text');
    if (failure.textContent) return;
    try {
      await opened.kept!.send(async () => {
        const voice = await whileLocked(opened.node, () =>
          routes.copyVoice(text.value.trim(), name.value.trim(), state.brief.language),
        );
        state.brief.voiceSpec = voice.spec;
        state.brief.voiceSpecName = voice.name || t('cr_gr_sx_cloned_style');
        paint();
        opened.close();
      });
    } catch (refused) {
      sayFailed(failure, refused, failureWords(refused));
    }
  }
  const opened = ctx.host.dialog({
    title: t('cr_gr_sx_clone'),
    body: h(
      '.ns-stack',
      h('p.ns-faint', t('cr_gr_sx_clone_hint')),
      field(t('name'), name),
      field(t('cr_gr_sx_clone_text'), text),
      failure,
    ),
    keeps: { ...ctx.host.copyOf('voice'), fields: { name, text } },
    actions: [
      button(t('cancel'), () => opened.close(), { kind: 'plain' }),
      button(t('cr_gr_sx_extract'), extract, { kind: 'primary' }),
    ],
  });
}
