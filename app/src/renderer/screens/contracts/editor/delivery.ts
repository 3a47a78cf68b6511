// The editor's second step: who signs and in which order, how the link reaches them, and the sending itself.
import { liveRows } from '../../../shared/rows-by-id.ts';
import { button, field, h, livePart, select, textarea } from '../../kits/making/index.ts';
import { problem } from '../errors.ts';
import { check, setUnlessFocused, muted, numberInput, textInput, type View } from '../parts.ts';
import { withoutCopies, type DeliveryDefaults, type Recipient, type SigningOptions } from '../records.ts';
import { LANGS } from '../code-names.ts';
import { t } from '../words.ts';
import { copyLine } from '../copy-line.ts';
import { copiesCard } from './copies.ts';
import type { Editing } from './editing.ts';
import type { Saving } from './saving.ts';
import { newRecipient, type Editor } from './state.ts';

const ROLES = { signer: 'Signer', approver: 'Approver', cc: 'Copy on completion' };

export function deliveryStep(editing: Editing, saving: Saving): View {
  const { shell, editor, edited, changed } = editing;
  const { api, ctx } = shell;
  const { spec, wid } = editor;
  const options = (): SigningOptions =>
    (spec.signing_options ??= { authentication: 'link', email_invitation: false });
  /** Whether invitations are sent by mail. If the options lack this setting, it counts as on, as on the platform. */
  const isMailed = () => options().email_invitation !== false;

  function card(title: string, hint: string, isChosen: boolean, choose: () => void) {
    const made = button(
      [h('b', t(title)), hint && h('span.ns-faint', t(hint))],
      () => {
        choose();
        edited();
      },
      { kind: 'plain' },
    );
    made.classList.add('ct-choice');
    made.ariaPressed = String(isChosen);
    return made;
  }

  const sharing = livePart('ct-choices', isMailed, () => [
    card('A unique link to copy', '', !isMailed(), () =>
      Object.assign(options(), { delivery_mode: 'link', email_invitation: false }),
    ),
    card('Send to a specific customer', '', isMailed(), () =>
      Object.assign(options(), { delivery_mode: 'recipient', email_invitation: true }),
    ),
  ]);

  const people = h('.ns-stack');
  const rows = liveRows<Recipient>(people, ({ id }) => recipientCard(editing, id));
  const addRecipient = () => {
    spec.recipients.push(newRecipient(spec.recipients.length + 1));
    edited();
    people.lastElementChild?.querySelector('input')?.focus();
  };

  const access = livePart(
    'ns-stack',
    () => [options().authentication, isMailed()],
    () => {
      const isByLink = options().authentication === 'link';
      return [
        h(
          '.ct-choices',
          card('Personal link, no email code', 'Open the link and start filling.', isByLink, () => {
            options().authentication = 'link';
          }),
          card(
            'Link and email verification code',
            'Also require a code sent to the email you specify.',
            !isByLink,
            () => {
              options().authentication = 'email_otp';
            },
          ),
        ),
        muted(
          t(
            isByLink
              ? 'Anyone holding the link can view and sign as the recipient. Share it only with the intended signer.'
              : 'A code sent to the recipient email is required before signing.',
          ),
        ),
        check(isMailed(), t('Send email invitation'), (on) => {
          options().email_invitation = on;
          edited();
        }),
        muted(t('After creating the request, copy a personal link for each signer and share it yourself.')),
      ];
    },
  );

  const copies = copiesCard(editing);

  const language = select(
    Object.entries(LANGS).map(([value, label]) => ({ value, label })),
    spec.language || 'en',
  );
  language.onchange = () => {
    spec.language = language.value;
    edited(false);
  };
  const message = textarea({ rows: 3, maxLength: 2000, value: spec.message });
  message.oninput = () => {
    spec.message = message.value;
    edited(false);
  };

  const preview = () =>
    shell.attempt(async () => {
      const { subject, html } = await api.mailPreview(wid, spec);
      const frame = h('iframe.ct-mail', {
        dataset: { theme: 'light' },
        sandbox: '',
        referrerPolicy: 'no-referrer',
        title: t('Preview invitation email'),
        srcdoc: withoutAddresses(html),
      });
      await ctx.dialog(
        t('Preview invitation email'),
        [
          h('p', h('strong', { dir: 'auto' }, subject)),
          muted(t('Preview only. No email is sent and the signing link is inactive.')),
          frame,
        ],
        [{ label: t('Close'), value: null, kind: 'primary' }],
      );
    });

  const saveDefaults = () =>
    shell.attempt(async () => {
      const defaults: DeliveryDefaults = {
        signing_options: options(),
        delivery_settings: withoutCopies(
          spec.delivery_settings ?? { copy_emails: [], signer_email_copy: true },
        ),
        recipient_experience: spec.recipient_experience,
        language: spec.language,
      };
      const saved = await api.saveDefaults(wid, await api.defaultsRevision(wid), defaults);
      const workspace = shell.state.workspaces.find(({ id }) => id === wid);
      if (workspace)
        Object.assign(workspace.settings, {
          delivery_defaults: saved.defaults,
          delivery_defaults_revision: saved.revision,
        });
      shell.notice(t('Defaults saved for new contracts. Existing contracts are unchanged.'));
    });

  const expiry = numberInput(editor.expiry, 1, 365, (days) => (editor.expiry = days));
  const reminders = field(
    t('Reminder interval in days (0 to disable)'),
    numberInput(editor.reminders, 0, 30, (days) => (editor.reminders = days)),
  );

  async function send() {
    const [days, every] = [editor.expiry, isMailed() ? editor.reminders : 0];
    if (!saving.isComplete()) return;
    const isWithin = (number: number, least: number, most: number) =>
      Number.isInteger(number) && number >= least && number <= most;
    if (!isWithin(days, 1, 365)) return shell.fail(problem('invalid_expiry'));
    if (!isWithin(every, 0, 30)) return shell.fail(problem('invalid_reminder_interval'));
    if (await ctx.dialog(t('Review and finish'), reviewOf(editor, isMailed()), reviewActs(isMailed())))
      await saving.send(days, every);
  }
  const last = livePart('ns-row ct-last', isMailed, () => [
    button(
      t('Back'),
      () => {
        editor.step = 'prepare';
        changed();
      },
      { kind: 'plain' },
    ),
    shell.canSend() && button(t(sendWord(isMailed())), send, { kind: 'primary', icon: 'send' }),
  ]);

  if (!editor.contacts) {
    editor.contacts = [];
    void api
      .library(wid, 'contact')
      .then((found) => {
        editor.contacts = found;
        if (found.length && shell.state.editor === editor) changed();
      })
      .catch(() => {}); // without contacts, names can still be typed
  }

  const part = (title: string, ...content: (Node | false)[]) =>
    h('section.ns-card.ns-stack', h('h3', t(title)), content);
  return {
    node: h(
      '.ct-delivery.ns-stack',
      part('How to share?', sharing.node),
      part(
        'Who needs to sign?',
        people,
        h('div', button(t('Add recipient'), addRecipient, { kind: 'plain', icon: 'plus' })),
      ),
      part('Opening the signing document', access.node),
      copies.node,
      part(
        'Language and customer message',
        field(t('Invitation and signing language'), language),
        field(t('Invitation message'), message),
        h(
          '.ns-row',
          button(t('Preview invitation email'), preview, { kind: 'plain' }),
          shell.canAdmin() &&
            button(t('Save settings for future contracts'), saveDefaults, { kind: 'plain' }),
        ),
      ),
      part(
        'Link expiry and reminders',
        h('.ct-fields', field(t('Days to complete signing (not the contract term)'), expiry), reminders),
      ),
      last.node,
    ),
    update() {
      sharing.update();
      rows.show(spec.recipients);
      access.update();
      setUnlessFocused(language, spec.language || 'en');
      reminders.hidden = !isMailed();
      last.update();
    },
  };
}

const sendWord = (isMailed: boolean) => (isMailed ? 'Send signing invitations' : 'Create link to copy');

const reviewActs = (isMailed: boolean) => [
  { label: t('Back'), value: false },
  { label: t(sendWord(isMailed)), value: true, kind: 'primary' as const },
];

function reviewOf({ spec, expiry, reminders }: Editor, isMailed: boolean) {
  const isByLink = spec.signing_options?.authentication === 'link';
  const line = (word: string, answer: string) => h('p', h('span.muted', `${t(word)} `), h('b', t(answer)));
  return [
    line('Sharing method', isMailed ? 'Send to a specific customer' : 'A unique link to copy'),
    line('Access method', isByLink ? 'Personal link, no email code' : 'Link and email verification code'),
    h(
      'ul',
      spec.recipients.map(({ name, slot_label, email }, at) =>
        h(
          'li',
          h('bdi', name || slot_label || `${t('Signer')} ${at + 1}`),
          email && [' · ', h('bdi', email)],
        ),
      ),
    ),
    copyLine(spec),
    muted(`${t('Link expiry and reminders')}: ${expiry} · ${isMailed ? reminders : 0}`),
  ];
}

/** Removes the links from a mail: a click on one would replace the preview with an error page. */
function withoutAddresses(html: string): string {
  const parsed = new DOMParser().parseFromString(html, 'text/html');
  for (const link of parsed.querySelectorAll('[href]')) link.removeAttribute('href');
  return parsed.documentElement.outerHTML;
}

function recipientCard({ editor, edited }: Editing, id: string) {
  const { spec } = editor;
  const recipient = () => spec.recipients.find((one) => one.id === id)!;
  const place = () => spec.recipients.findIndex((one) => one.id === id) + 1;
  const dropFields = () => (spec.fields = spec.fields.filter(({ recipient_id }) => recipient_id !== id));
  const set = (changes: Partial<Recipient>) => {
    Object.assign(recipient(), changes);
    edited(false);
  };

  const head = livePart(
    'ns-row',
    () => [recipient()?.slot_label, place(), spec.recipients.length > 1],
    () => [
      h('h4.ns-grow', { dir: 'auto' }, recipient().slot_label || `${t('Recipient')} ${place()}`),
      spec.recipients.length > 1 &&
        button('', remove, { icon: 'trash', title: t('Remove recipient'), small: true }),
    ],
  );
  function remove() {
    spec.recipients = spec.recipients.filter((one) => one.id !== id);
    dropFields();
    edited();
  }

  const { name, email, role, order } = recipient();
  const nameBox = textInput(name, (next) => set({ name: next }), { maxLength: 120 });
  const emailBox = textInput(email, (next) => set({ email: next.trim() }), {
    type: 'email',
    dir: 'ltr',
    maxLength: 254,
  });
  const roleBox = select(
    Object.entries(ROLES).map(([value, word]) => ({ value, label: t(word) })),
    role,
  );
  roleBox.onchange = () => {
    set({ role: roleBox.value });
    if (roleBox.value === 'cc') dropFields();
    edited();
  };
  const contacts = livePart(
    '',
    () => editor.contacts,
    () => {
      if (!editor.contacts?.length) return null;
      const box = select(
        [
          { value: '', label: t('Choose a contact') },
          ...editor.contacts.map((one) => ({
            value: one.id,
            label: `${one.name} · ${String(one.payload.email)}`,
          })),
        ],
        '',
        { ariaLabel: t('Choose a contact'), 'data-passing': '' },
      );
      box.onchange = () => {
        const { payload } = editor.contacts?.find((one) => one.id === box.value) ?? {};
        if (!payload) return;
        nameBox.value = String(payload.name ?? '');
        emailBox.value = String(payload.email ?? '');
        set({ name: nameBox.value, email: emailBox.value });
      };
      return box;
    },
  );
  return {
    row: h(
      '.ct-recipient.ns-stack',
      head.node,
      h(
        '.ct-fields',
        field(t('Full name'), nameBox),
        field(t('Email address'), emailBox),
        field(t('Role'), roleBox),
        field(
          t('Signing order'),
          numberInput(order, 1, 50, (next) => set({ order: next })),
        ),
      ),
      contacts.node,
    ),
    update() {
      head.update();
      contacts.update();
    },
  };
}
