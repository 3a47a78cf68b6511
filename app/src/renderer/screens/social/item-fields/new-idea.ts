import { labelled, failureLine } from '../../../controls/fields.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub, IdeaPrefill } from '../hub.ts';
import { KINDS } from '../records.ts';
import { named, t } from '../words.ts';
import { businessSelect, linesOf, platformPicker, ratingPicker } from './pickers.ts';

/** The sheet for a new idea. What was typed stays until the idea is added or the owner closes the sheet. */
export function newIdea(hub: Hub, prefill: IdeaPrefill | undefined): OpenDialog {
  const { ctx, calls, state } = hub;
  const title = h('input', { type: 'text', dir: 'auto', maxLength: 200, autofocus: true, oninput: paint });
  const brief = h('textarea', {
    dir: 'auto',
    rows: 4,
    maxLength: 8000,
    value: prefill?.title ? `${t('insights.inspired')}: ${prefill.title}` : '',
  });
  const messages = h('textarea', { dir: 'auto', rows: 3, placeholder: t('details.messagesHint') });
  const business = businessSelect(state.businesses, prefill?.business || hub.pickedBusiness());
  const kind = h(
    'select',
    KINDS.map((id) => h('option', { value: id }, named('details.kinds', id))),
  );
  const platforms = platformPicker(prefill?.platforms ?? []);
  const rating = ratingPicker(0);
  const refused = failureLine();
  const add = h('button.primary', { type: 'submit', disabled: true }, t('dialog.create'));

  function paint() {
    add.disabled = !title.value.trim();
  }

  async function save() {
    refused.textContent = '';
    try {
      await calls.addItem({
        title: title.value.trim(),
        brief: brief.value,
        messages: linesOf(messages.value),
        platforms: platforms.value(),
        rating: rating.value(),
        business_id: business.select.value || 'default',
        kind: kind.value,
        stage: 'idea',
      });
      sheet.close();
      void hub.reloadLists();
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
    }
  }

  const sheet = ctx.sheet({
    title: t('newIdea'),
    over: hub.over,
    body: h(
      '.ns-stack',
      labelled(t('details.title'), title),
      labelled(t('details.brief'), brief),
      labelled(t('details.messages'), messages),
      h('.hub-pair', business.node, labelled(t('type'), kind)),
      platforms.node,
      rating.node,
      refused,
    ),
    actions: [button('', t('cancel'), () => sheet.close()), add],
    onSubmit: () => title.value.trim() && whileBusy(add, save),
    keeps: {
      ...{ ...ctx.copyOf('idea', prefill?.title), isRecord: false },
      fields: {
        ...{ title, brief, messages, kind, business: business.select },
        platforms: { get: platforms.value, set: (value) => platforms.set(value as string[]) },
        rating: { get: rating.value, set: (value) => rating.set(value as number) },
      },
    },
  });
  return sheet;
}
