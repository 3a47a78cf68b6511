// What is masked in every new source of a notebook, without being asked.
import { button } from '../../../shared/element.ts';
import { whileSent } from '../../../controls/held-form.ts';
import { h, loadedView } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Policy } from '../routes/index.ts';
import { t } from '../words.ts';

export function openPolicy({ ctx, box, routes, attempt }: Brain, notebook: string) {
  const view = loadedView(ctx, {
    load: () => routes.readPolicy(notebook),
    failed: t('policy_failed'),
    paint: form,
  });
  const sheet = ctx.sheet({ over: box, title: t('redaction_policy'), body: view.node });

  function form(policy: Policy) {
    const enabled = h('input', { type: 'checkbox', checked: policy.enabled });
    const keepOriginal = h('input', { type: 'checkbox', checked: policy.keep_original });
    const mode = h(
      'select',
      { value: policy.mode },
      h('option', { value: 'recommend' }, t('policy_mode_recommend')),
      h('option', { value: 'instructions' }, t('policy_mode_instructions')),
    );
    const instructions = h('textarea', {
      rows: 3,
      dir: 'auto',
      value: policy.instructions,
      placeholder: t('redact_instructions_hint'),
    });
    const certainty = h('input', { type: 'number', min: '0.5', max: '0.99', step: '0.01', dir: 'ltr' });
    certainty.value = String(policy.min_confidence);
    const save = h('button.primary', { type: 'submit' }, t('save'));

    const send = () =>
      attempt(async () => {
        await routes.savePolicy(notebook, {
          enabled: enabled.checked,
          mode: mode.value as Policy['mode'],
          instructions: instructions.value.trim(),
          keep_original: keepOriginal.checked,
          min_confidence: Number(certainty.value) || 0.75,
        });
        ctx.toast(t('saved'), 'ok');
        sheet.close();
      });

    function onsubmit(event: Event) {
      event.preventDefault();
      void whileSent(save, send);
    }

    return h(
      'form.ns-stack',
      { noValidate: true, onsubmit },
      h('p.muted', t('policy_intro')),
      h('label.brain-choice', enabled, t('policy_enabled')),
      h('label.field', h('span', t('policy_mode')), mode),
      h('label.field', h('span', t('redact_by_instructions')), instructions),
      h('label.brain-choice', keepOriginal, t('keep_original')),
      h('label.field', h('span', t('min_confidence')), certainty),
      h(
        '.ns-row.ns-end',
        button('', t('cancel'), () => sheet.close()),
        save,
      ),
    );
  }
}
