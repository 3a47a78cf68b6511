// The dialog with the owner's invitation link, ways to share it, and the credits earned by it.
import type { InviteCard } from '../../../../shared/records/basics.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { closeCross, makeDialog, showDialog } from '../../../controls/dialogs.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { t, tf } from '../../../words/lookup.ts';
import { copyText } from '../../../shared/copy-text.ts';

const shareTargets = { whatsapp: 'WhatsApp', email: '', linkedin: 'LinkedIn', x: 'X' };

/** The invitation link and credits as last read, shown at the next opening until they have been read again. */
let referral: InviteCard | undefined;

export function openInvite() {
  if (document.querySelector('.invite-dialog')) return;
  const dialog = makeDialog({ title: () => t('share_title'), body: () => t('share_sub') }, 'invite-dialog');
  const link = Object.assign(el('input'), { readOnly: true, autofocus: true, dir: 'ltr' });
  localize(link, () => t('share_link'), 'ariaLabel');
  const copy = button('primary', () => t('share_copy'), copyLink);
  const shares = Object.entries(shareTargets).map(([target, name]) => shareButton(target, name, share));
  const figures = el('p', 'invite-figures');
  const status = el('span');
  status.role = 'status';
  const retry = busyButton('tiny-btn', () => t('request_retry'), read);
  retry.hidden = true;

  dialog.prepend(closeCross(() => dialog.close()));
  dialog.append(
    line('invite-link', link, copy),
    line('invite-shares', ...shares),
    figures,
    line('invite-status', status, retry),
  );
  paint();
  void showDialog(dialog);
  void read();

  function say(words: () => string, tone: '' | 'failure' = '') {
    localize(status, words).className = tone;
  }

  function paint() {
    const known = referral;
    link.value = known?.link ?? '';
    localize(link, () => (retry.hidden ? t('loading_short') : ''), 'placeholder');
    for (const control of [copy, ...shares]) control.disabled = !known;
    if (known) localize(figures, () => earnings(known));
  }

  async function read() {
    try {
      referral = await qv2.accountReferral();
      if (!retry.hidden) {
        status.replaceChildren();
        link.focus();
      }
      retry.hidden = true;
    } catch (failure) {
      say(() => friendlyError(failure), 'failure');
      retry.hidden = false;
    }
    paint();
  }

  async function copyLink() {
    if (await copyText(link.value)) return say(() => t('share_copied'));
    link.focus();
    link.select();
    const copied = document.execCommand('copy');
    say(() => t(copied ? 'share_copied' : 'share_copy_by_hand'));
  }

  async function share(target: string) {
    try {
      const opened = await qv2.openShare(target, t('share_message'), link.value, t('share_email_subject'));
      if (!opened) say(() => t('link_not_opened'), 'failure');
    } catch (failure) {
      say(() => friendlyError(failure, 'link_not_opened'), 'failure');
    }
  }
}

function shareButton(target: string, name: string, share: (target: string) => unknown) {
  const made = button('', name, () => share(target));
  made.dataset.share = target;
  if (name) return made;
  made.append(iconEl('mail', 16));
  return localize(made, () => t('email'), 'ariaLabel');
}

function earnings(card: InviteCard) {
  return joined(
    tf('share_joined', { n: formatNumber(card.joined) }),
    tf('share_earned', { n: formatNumber(card.credits) }),
  );
}

function line(className: string, ...parts: HTMLElement[]) {
  const made = el('div', className);
  made.append(...parts);
  return made;
}
