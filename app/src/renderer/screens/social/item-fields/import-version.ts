import { route } from '../../../../shared/platform-path.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { failureLine, labelled } from '../../../controls/fields.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { UploadOutcome } from '../records.ts';
import { t } from '../words.ts';

/** Adds the next version of an item from a link, which the platform downloads. */
export function importVersion(hub: Hub, item: string, onDone: (outcome: UploadOutcome) => unknown) {
  const link: HTMLInputElement = h('input', {
    type: 'url',
    dir: 'ltr',
    maxLength: 2000,
    autofocus: true,
    placeholder: 'https://… /api/uploads/…',
    oninput: () => (add.disabled = !link.value.trim()),
  });
  const note = h('input', { type: 'text', dir: 'auto', maxLength: 1000 });
  const refused = failureLine();
  const add = h('button.primary', { type: 'submit', disabled: true }, t('review.importSubmit'));

  async function send() {
    refused.textContent = '';
    try {
      const outcome = await hub.calls.importVersion(item, link.value.trim(), note.value.trim());
      sheet.close();
      void onDone(outcome);
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
    }
  }

  const linkField = labelled(t('review.importUrl'), link);
  linkField.append(h('span.ns-faint', t('review.importHint')));
  const sheet = hub.ctx.sheet({
    title: t('review.importTitle'),
    over: hub.over,
    body: h('.ns-stack', linkField, labelled(t('review.importNote'), note), refused),
    actions: [button('', t('cancel'), () => sheet.close()), add],
    onSubmit: () => link.value.trim() && whileBusy(add, send),
    keeps: {
      ...hub.ctx.copyOf('version', item, route`/api/content/items/${item}`),
      isRecord: false,
      fields: { link, note },
    },
  });
}
