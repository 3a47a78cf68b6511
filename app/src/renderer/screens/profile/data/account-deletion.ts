// Deletes the account. The owner has to type a word and confirm, and the platform has to agree. The app then forgets
// the owner.
import { whileBusy } from '../../../controls/busy-button.ts';
import { clearAndReload } from '../../../shared/account.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { errorText, fill, h, whenSubmitted, type ScreenContext } from '../../host/index.ts';
import { field, status, statusLine } from '../../kits/account/index.ts';
import { t } from '../words.ts';

const WORD = 'DELETE';
/** Time for the owner to read that the account is deleted. */
const READING_MS = 900;

export function accountDeletion(ctx: ScreenContext): HTMLElement {
  const word = h('input', { dir: 'ltr', autocomplete: 'off', placeholder: WORD, oninput: () => enable() });
  word.dataset.passing = '';
  const remove = h('button.danger', { type: 'submit' }, t('delete_account'));
  const line = statusLine();
  const enable = () => void (remove.disabled = word.value !== WORD);
  enable();

  async function deleteAccount() {
    status(line);
    if (!(await ctx.confirm(t('acc_profile_delete_confirm'), { ok: t('delete'), danger: true }))) return;
    const confirmation = word.value;
    word.disabled = true;
    fill(remove, t('profile.35'));
    try {
      await ctx.api('DELETE', '/api/auth/account', { confirmation });
    } catch (failure) {
      status(line, errorText(failure, t('profile.49')), 'error', failure);
      word.disabled = false;
      fill(remove, t('delete_account'));
      return enable();
    }
    status(line, t('profile.48'), 'ok');
    fill(remove, t('delete_account')).disabled = true;
    // the page's timer, not the screen's: the app must forget the owner even if the screen was left
    setTimeout(() => void leave(), READING_MS);
  }

  const onsubmit = whenSubmitted(() => word.value === WORD && whileBusy(remove, deleteAccount));
  return h(
    'details.ns-card.profile-more',
    h('summary', h('strong', t('profile.31')), ' ', h('span.muted', t('profile.52'))),
    h(
      'form.ns-stack',
      { onsubmit },
      h('h2', t('delete_account')),
      h('p', t('acc_profile_delete_text')),
      field(t('profile.34'), word),
      h('.ns-row', remove, line),
    ),
  );
}

/** Signs out and restarts the window, even if the platform no longer answers for the account. */
async function leave() {
  await qv2.disconnect().catch((failure: unknown) => console.warn('The sign-out failed', String(failure)));
  await clearAndReload();
}
