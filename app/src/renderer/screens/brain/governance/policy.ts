// The rules by which the platform automatically masks sensitive text in a notebook's new sources.
import { button } from '../../../shared/element.ts';
import type { Values } from '../../../controls/kept-fields.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { whileSent } from '../../../controls/locked-form.ts';
import { h, loadedView, whenSubmitted } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Policy } from '../routes/index.ts';
import { t } from '../words.ts';

const LABELS = {
  enabled: 'policy_enabled',
  mode: 'policy_mode',
  instructions: 'redact_by_instructions',
  keepOriginal: 'keep_original',
  certainty: 'min_confidence',
} as const;

const fieldsOf = ({ enabled, mode, instructions, keep_original, min_confidence }: Policy) => ({
  ...{ enabled, mode, instructions, keepOriginal: keep_original, certainty: String(min_confidence) },
});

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

    /** A save replaces the whole policy, so it first merges in what a colleague has changed meanwhile. */
    const send = () =>
      attempt(async () => {
        const saved = await saveOver<Values, unknown>(kept, {
          read: async (): Promise<Values> => fieldsOf(await routes.readPolicy(notebook)),
          write: (now) =>
            routes.savePolicy(notebook, {
              enabled: now.enabled === true,
              mode: now.mode as Policy['mode'],
              instructions: String(now.instructions).trim(),
              keep_original: now.keepOriginal === true,
              min_confidence: Number(now.certainty) || 0.75,
            }),
          nameOf: (field) => t(LABELS[field as keyof typeof LABELS]),
          signal: ctx.signal,
        });
        if (!saved) return;
        ctx.toast(t('saved'), 'ok');
        sheet.close();
      });

    const onsubmit = whenSubmitted(() => whileSent(save, send));

    const form = h(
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
    const kept = sheet.keep({
      ...ctx.copyOf('masking policy', notebook),
      at: routes.notebookAt(notebook),
      fields: { enabled, keepOriginal, mode, instructions, certainty },
    });
    return form;
  }
}
