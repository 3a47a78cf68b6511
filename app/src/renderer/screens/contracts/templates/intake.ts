// The public link of a template, through which anyone can request a contract of their own.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { button, copyAndTell, field, h, input, livePart, toast } from '../../kits/making/index.ts';
import { check, muted, textInput } from '../parts.ts';
import type { Template } from '../records.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

export async function intakeForm({ api, attempt, ctx }: Shell, template: () => Template, body: HTMLElement) {
  const { id, name } = template();
  let saved = await api.intake(id);
  let { enabled } = saved;
  const title = textInput(saved.public_title || name, () => {}, { maxLength: 150 });

  const link = livePart(
    '',
    () => saved,
    () => {
      if (!saved.enabled) return null;
      const box = input({ value: saved.url, readOnly: true, dir: 'ltr' });
      box.onfocus = () => box.select();
      return h(
        '.ct-inline',
        field(t('Public signing intake'), box),
        button(t('Copy'), () => copyAndTell(saved.url), { kind: 'plain', icon: 'copy' }),
      );
    },
  );
  const save = () => kept.save(() => attempt(write));
  async function write() {
    saved = await api.saveIntake(id, {
      enabled,
      revision: saved.revision,
      template_revision: template().revision,
      public_title: title.value,
    });
    toast(t('Saved'), 'ok');
    link.update();
  }
  const open = check(
    enabled,
    t('Allow anyone with the link to request a signing contract'),
    (on) => (enabled = on),
  );
  body.append(
    muted(
      t(
        'Each applicant receives a separate contract and verifies their email before viewing it. Disabling stops new requests without cancelling existing contracts.',
      ),
    ),
    open,
    field(
      t('Public title'),
      title,
      t(
        'Saving publishes the current template version. Later template changes require saving these settings again.',
      ),
    ),
    h('div', button(t('Save link settings'), save, { kind: 'primary' })),
    link.node,
  );
  const kept = keepFields(body, {
    ...ctx.host.copyOf('template', `${id}/intake`, route`/api/contracts/templates/${id}/versions`),
    fields: { open: open.querySelector('input')!, title },
  });
  body.prepend(earlierChangesNote(kept, kept.fill) ?? '');
}
