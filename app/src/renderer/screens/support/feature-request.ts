// Suggestions to the makers of the app, with pictures, and the state of earlier suggestions.
import './support.css';
import { whileBusy } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import {
  badge,
  fmtDay,
  h,
  isKeyOf,
  loadedView,
  whenSubmitted,
  type LoadedView,
  type MountedScreen,
  type ScreenContext,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { openLetters } from './letters.ts';
import { pictureChoice } from './pictures.ts';
import { readTickets, summaryOf, type SupportTicket } from './tickets.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const FR_STATUS = {
  open: 'feature.status.open',
  in_progress: 'feature.status.inProgress',
  done: 'feature.status.done',
} as const;
const tones: Record<string, 'ok' | 'warn' | undefined> = { done: 'ok', resolved: 'ok', in_progress: 'warn' };

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const requests = loadedView(ctx, {
    key: 'tickets',
    load: async () =>
      (await readTickets(ctx)).filter(({ category }) => ['feature', 'feedback'].includes(category)),
    paint(list) {
      form.listed(list);
      return list.length
        ? h(
            'ul.panel-rows',
            list.map((request) => requestRow(ctx, request)),
          )
        : h('p.muted', t('feature.empty'));
    },
    failed: t('support_load_failed'),
  });
  const form = requestForm(ctx, requests);
  root.append(
    h(
      '.ns-page',
      h('p.muted', t('featureRequestPage.subtitle')),
      form.node,
      h('section.panel-section', h('h2', t('feature.previousHeader')), requests.node),
    ),
  );
  return { refresh: requests.reload };
}

function requestForm(ctx: ScreenContext, requests: LoadedView<SupportTicket[]>) {
  const title = h('input', { dir: 'auto', placeholder: t('feature.form.titlePlaceholder') });
  const details = h('textarea', { rows: 4, dir: 'auto', placeholder: t('feature.form.detailsPlaceholder') });
  const pictures = pictureChoice(ctx);
  const send = h('button.primary', { type: 'submit' }, t('feature.submit'));
  const line = statusLine();
  const isBlank = () => !title.value.trim() && !details.value.trim();
  const enable = () => void (send.disabled = isBlank());
  enable();

  function letter() {
    const message = details.value.trim();
    const subject = title.value.trim() || message.split('\n')[0]!.slice(0, 80);
    return {
      subject,
      message,
      category: 'feedback',
      attachments: pictures.all(),
      language: ctx.lang,
      page_url: 'desktop://feature_request',
    };
  }
  function submit() {
    status(line, t('feature.submitting'));
    return letters.send(requests.shown());
  }

  const onsubmit = whenSubmitted(() => !isBlank() && whileBusy(send, submit));
  const form = h(
    'form.ns-card.ns-stack',
    { noValidate: true, onsubmit, oninput: enable },
    h('p', t('feature.description')),
    field(t('title'), title),
    field(t('feature.form.detailsLabel'), details),
    pictures.node,
    h('.ns-row', send, line),
  );
  const letters = openLetters(ctx, 'suggestion', {
    node: form,
    fields: { title, details },
    letter,
    arrived() {
      pictures.remove(pictures.all());
      status(line, t('feature.submitted'), 'ok');
      void requests.reload();
    },
    failed: (failure) => status(line, failure),
  });
  return { node: form, listed: letters.listed };
}

function requestRow(
  ctx: ScreenContext,
  { subject, status, message, attachments, created_at }: SupportTicket,
) {
  const summary = summaryOf(message);
  return h(
    'li.panel-row',
    h(
      '.set-text',
      h(
        '.panel-row-title.ns-row',
        h('bdi', { 'data-row-name': '' }, subject),
        badge(isKeyOf(FR_STATUS, status) ? t(FR_STATUS[status]) : status, tones[status]),
      ),
      !!summary && h('p', { dir: 'auto' }, summary),
      attachments.length > 0 &&
        h(
          '.ns-row',
          attachments.map(({ name, data_url }) => {
            const save = button('ghost tiny-btn', name, () => savePicture(ctx, name, data_url));
            save.title = t('support_save_image', { name });
            return save;
          }),
        ),
      h('p.panel-row-line', fmtDay(created_at)),
    ),
  );
}

/** Decodes the data address by hand, because the page isn't allowed to fetch such addresses. */
async function savePicture(ctx: ScreenContext, name: string, address: string) {
  try {
    const text = atob(address.slice(address.indexOf(',') + 1));
    await ctx.saveFile(
      name,
      Uint8Array.from(text, (character) => character.charCodeAt(0)),
    );
  } catch (failure) {
    ctx.toastFailure(failure);
  }
}
