// Who may receive email from the account's apps: addresses that were confirmed with a code.
import { keepFields } from '../../../controls/kept-fields.ts';
import { outcomeBar } from '../../../controls/outcome-bar.ts';
import { panelRows } from '../../../controls/panel-parts.ts';
import { route } from '../../../../shared/platform-path.ts';
import { button } from '../../../shared/element.ts';
import { iconEl } from '../../../look/icons.ts';
import {
  asRecord,
  asText,
  badge,
  errorText,
  h,
  listIn,
  loadedView,
  readFailure,
  repaint,
  type ScreenContext,
} from '../../host/index.ts';
import { field, status, statusLine } from '../../kits/account/index.ts';
import { t, type ProfileWord } from '../words.ts';
import { typedCode } from '../../../shared/typed-code.ts';

interface VerifiedRecipient {
  id: string;
  email: string;
  source: string;
  label: string;
}

interface RecipientVerification {
  id: string;
  email: string;
}

interface Standing {
  recipients: VerifiedRecipient[];
  pending?: RecipientVerification;
}

const BASE = '/api/email-verification';
const SHORTEST_CODE = 4;

export function recipientsTab(ctx: ScreenContext): HTMLElement {
  const line = statusLine();
  const list = h('div', { tabIndex: -1 });
  const form = h('div', { tabIndex: -1 });
  const input = (more: object) => h('input', { oninput: () => enable(), ...more });
  const address = input({ type: 'email', dir: 'ltr', placeholder: 'name@company.com' });
  const label = input({ dir: 'auto' });
  const code = input({
    dir: 'ltr',
    inputMode: 'numeric',
    placeholder: '123456',
    autocomplete: 'one-time-code',
  });
  let standing: Standing = { recipients: [] };
  let isOpen = false;
  /** "send", "verify" or the id of the recipient being removed; empty if nothing is under way. */
  let running = '';
  let enable = () => {};

  const view = loadedView(ctx, {
    key: 'recipients',
    load: async () => readStanding(await ctx.get(`${BASE}/status`)),
    paint(answer) {
      standing = answer;
      isOpen ||= !!answer.pending;
      paint();
      return list;
    },
    failed: t('profile_recipients_failed'),
  });

  const rows = panelRows(recipientRow);
  function paint() {
    repaint(list, () =>
      standing.recipients.length
        ? rows(standing.recipients)
        : h('p.muted', t('profile.verifiedRecipients.empty')),
    );
    repaint(form, () => (isOpen ? openForm() : addButton()));
  }

  function recipientRow({ id, email, source, label }: VerifiedRecipient) {
    const isOwn = source === 'account_email';
    const about = isOwn
      ? t('profile.verifiedRecipients.accountEmail')
      : label || t('profile.verifiedRecipients.byCode');
    const remove = button('', running === id ? '...' : t('remove'), () => removeAddress(id));
    remove.disabled = !!running;
    return h(
      'li.panel-row',
      iconEl('check', 16),
      h(
        '.set-text',
        h(
          'p.panel-row-title.ns-row',
          h('bdi.literal', { dir: 'ltr', 'data-row-name': '' }, email),
          badge(t('profile.verifiedRecipients.badge'), 'ok'),
        ),
        h('p.panel-row-line', { dir: 'auto' }, about),
      ),
      !isOwn && remove,
    );
  }

  const addButton = () =>
    button('', `+ ${t('profile.verifiedRecipients.addAddress')}`, () => {
      isOpen = true;
      status(line);
      paint();
      address.focus();
    });

  function openForm() {
    const { pending } = standing;
    address.disabled = label.disabled = !!pending;
    const cancel = button('', t('cancel'), close);
    cancel.disabled = !!running;
    const go = h('button.primary', { type: 'submit' }, pending ? verifyWords() : sendWords());
    enable = () => {
      const isReady = pending ? typedCode(code.value).length >= SHORTEST_CODE : !!address.value;
      go.disabled = !!running || !isReady;
    };
    enable();
    return h(
      'form.ns-card.ns-stack',
      {
        noValidate: true,
        onsubmit(event) {
          event.preventDefault();
          void (pending ? verify(pending) : send());
        },
      },
      h('h3', t('profile.verifiedRecipients.addAddress')),
      field(t('profile.verifiedRecipients.addressToAdd'), address),
      field(t('profile.verifiedRecipients.labelPlaceholder'), label),
      pending && [
        h(
          'p',
          `${t('profile.verifiedRecipients.enterCode')} `,
          h('strong.literal', { dir: 'ltr' }, pending.email),
        ),
        field(t('profile_code'), code),
      ],
      h('.ns-row.ns-end', cancel, go),
    );
  }

  const sendWords = () => t(running === 'send' ? 'settings.notifications.sending' : 'send_code');
  const verifyWords = () =>
    t(running === 'verify' ? 'profile.verifiedRecipients.verifying' : 'settings.notifications.verify');

  function clearFields() {
    for (const box of [address, label, code]) box.value = '';
    kept.end();
  }

  function close() {
    isOpen = false;
    standing.pending = undefined;
    clearFields();
    status(line);
    paint();
  }

  /** `refused` is the sentence for a refusal by the platform. Other failures have sentences of their own. */
  async function step(name: string, refused: ProfileWord, work: () => Promise<unknown>) {
    if (running) return;
    running = name;
    status(line);
    paint();
    try {
      await work();
    } catch (failure) {
      const isRefused = [400, 403, 404, 422].includes(readFailure(failure).status);
      status(line, isRefused ? t(refused) : errorText(failure, t(refused)), 'error', failure);
    }
    running = '';
    if (!ctx.signal.aborted) paint();
  }

  const send = () =>
    step('send', 'profile.verifiedRecipients.sendFailed', async () => {
      const email = address.value;
      const answer = await ctx.api('SET', `${BASE}/send-code`, { email, label: label.value });
      standing.pending = readVerification(asRecord(answer).verification);
      code.value = '';
      status(line, `${t('profile.verifiedRecipients.codeSent')} ${email}`, 'ok');
    }).then(() => standing.pending && code.focus());

  const verify = ({ id }: RecipientVerification) =>
    step('verify', 'profile.verifiedRecipients.invalidCode', async () => {
      const answer = await ctx.api('POST', `${BASE}/verify-code`, {
        verification_id: id,
        code: typedCode(code.value),
      });
      standing = readStanding(answer);
      clearFields();
      isOpen = false;
      const email = asText(asRecord(asRecord(answer).recipient).email);
      status(line, `${t('profile.verifiedRecipients.verifiedOk')} ${email}`.trim(), 'ok');
      ctx.forget('recipients');
    });

  const removeAddress = (id: string) =>
    step(id, 'profile.verifiedRecipients.removeFailed', async () => {
      const answer = await ctx.api('DELETE', route`/api/email-verification/recipients/${id}`);
      standing = asRecord(answer).recipients
        ? readStanding(answer)
        : { ...standing, recipients: standing.recipients.filter((one) => one.id !== id) };
      ctx.forget('recipients');
    });

  /** Keeps the form's input while the screen is closed, but not the confirmation code: a new code can be sent. */
  const kept = keepFields(form, { ...ctx.copyOf('recipient'), fields: { address, label } });
  isOpen = kept.cameBack;
  paint(); // an address can be added even if the list can't be read
  return h(
    '.ns-stack',
    h('h2', t('profile.verifiedRecipients.title')),
    h('p.muted', t('profile.verifiedRecipients.intro')),
    h('p.profile-note', t('profile.verifiedRecipients.explainer')),
    outcomeBar(line),
    view.node,
    form,
  );
}

function readStanding(answer: unknown): Standing {
  const recipients = listIn(answer, 'recipients')
    .map(asRecord)
    .map(({ id, email, source, label }) => ({
      id: asText(id),
      email: asText(email),
      source: asText(source),
      label: asText(label),
    }));
  return { recipients, pending: readVerification(asRecord(answer).pending) };
}

function readVerification(answer: unknown): RecipientVerification | undefined {
  const { id, email } = asRecord(answer);
  return asText(id) ? { id: asText(id), email: asText(email) } : undefined;
}
