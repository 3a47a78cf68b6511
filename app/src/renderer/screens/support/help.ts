// Answers to common questions, a form that writes to the support team, and the team's replies.
import './support.css';
import { whileBusy } from '../../controls/busy-button.ts';
import { button } from '../../shared/element.ts';
import {
  badge,
  errorText,
  fmtDay,
  h,
  isKeyOf,
  loadedView,
  openAddress,
  whenSubmitted,
  type LoadedView,
  type MountedScreen,
  type ScreenContext,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { openLetters } from './letters.ts';
import { CATEGORIES, readTickets, type Category, type SupportTicket } from './tickets.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const FAQ = [
  'createApp',
  'credits',
  'upgrade',
  'integrationCredits',
  'exportCode',
  'apiKeys',
  'customDomain',
  'downgrade',
] as const;

const STATUS = {
  open: 'helpPage.status.open',
  in_progress: 'helpPage.status.inProgress',
  answered: 'helpPage.status.answered',
  resolved: 'helpPage.status.resolved',
  closed: 'helpPage.status.closed',
  done: 'helpPage.status.resolved',
} as const;

const isCategory = (category: string): category is Category => CATEGORIES.some((one) => one === category);

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const tickets = loadedView(ctx, {
    key: 'tickets',
    load: async () => (await readTickets(ctx)).map((ticket) => ({ ...ticket, attachments: [] })),
    paint(list) {
      contact.listed(list);
      return list.length ? h('ul.panel-rows', list.map(ticketRow)) : h('p.muted', t('helpPage.noTickets'));
    },
    failed: t('support_load_failed'),
  });
  const contact = contactForm(ctx, tickets);
  root.append(
    h(
      '.ns-page',
      h('p.muted', t('helpPage.subtitle')),
      h('section.panel-section', h('h2', t('helpPage.faqTitle')), FAQ.map(question)),
      contact.node,
      h('section.panel-section', h('h2', t('helpPage.ticketsTitle')), tickets.node),
      h(
        'section.ns-card.ns-row',
        h('.ns-grow', h('h2.support-heading', t('helpPage.docsTitle')), h('p.muted', t('helpPage.docsDesc'))),
        button('', t('helpPage.docsTitle'), () => openAddress('/docs')),
      ),
    ),
  );
  return { refresh: tickets.reload };
}

const question = (id: (typeof FAQ)[number]) =>
  h('details.support-question', h('summary', t(`helpPage.faq.${id}.q`)), h('p', t(`helpPage.faq.${id}.a`)));

function contactForm(ctx: ScreenContext, tickets: LoadedView<SupportTicket[]>) {
  const category = h(
    'select',
    CATEGORIES.map((value) => h('option', { value }, t(`helpPage.category.${value}`))),
  );
  const subject = h('input', { dir: 'auto', placeholder: t('feature.form.titlePlaceholder') });
  const message = h('textarea', {
    rows: 4,
    dir: 'auto',
    placeholder: t('helpPage.messagePlaceholder'),
  });
  const send = h('button.primary', { type: 'submit' }, t('send'));
  const line = statusLine();

  const enable = () => void (send.disabled = !subject.value.trim() || !message.value.trim());
  enable();
  function submit() {
    status(line);
    return letters.send(tickets.shown());
  }

  const onsubmit = whenSubmitted(() => !send.disabled && whileBusy(send, submit));
  const form = h(
    'form.ns-card.ns-stack',
    { noValidate: true, onsubmit, oninput: enable },
    h(
      'div',
      h('h2.support-heading', t('helpPage.contactTitle')),
      h('p.muted', t('helpPage.contactSubtitle')),
    ),
    field(t('helpPage.categoryLabel'), category),
    field(t('helpPage.subjectLabel'), subject),
    field(t('helpPage.messageLabel'), message),
    h('.ns-row', send, line),
  );
  const letters = openLetters(ctx, 'help', {
    node: form,
    fields: { category, subject, message },
    letter: () => ({
      category: category.value,
      subject: subject.value.trim(),
      message: message.value.trim(),
    }),
    arrived() {
      status(line, t('acc_sent'), 'ok');
      void tickets.reload();
    },
    failed: (failure) => status(line, errorText(failure, t('helpPage.errSend')), 'error', failure),
  });
  return { node: form, listed: letters.listed };
}

function ticketRow({ ticket_ref, subject, status, category, created_at, admin_reply }: SupportTicket) {
  return h(
    'li.panel-row',
    h(
      '.set-text',
      h(
        '.panel-row-title.ns-row',
        h('span', !!ticket_ref && [h('bdi', ticket_ref), ' · '], h('bdi', subject)),
        badge(isKeyOf(STATUS, status) ? t(STATUS[status]) : status, status === 'open' ? 'warn' : 'ok'),
        badge(categoryWords(category)),
      ),
      h('p.panel-row-line', fmtDay(created_at)),
      !!admin_reply.trim() &&
        h('.support-reply', { dir: 'auto' }, h('strong', 'Zevovozo'), h('p', admin_reply)),
    ),
  );
}

function categoryWords(category: string) {
  if (category === 'done_for_you') return 'Done For You';
  if (category === 'feedback') return t('helpPage.category.feature'); // suggestions are stored as feedback
  return isCategory(category) ? t(`helpPage.category.${category}`) : category;
}
