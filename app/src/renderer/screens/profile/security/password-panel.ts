// Changes the password, which ends every sign-in of the account, including this app's. So the panel then offers to sign
// in again.
import { whileSent } from '../../../controls/locked-form.ts';
import { button } from '../../../shared/element.ts';
import { errorText, fill, h, whenSubmitted, type ScreenContext } from '../../host/index.ts';
import { field, status, statusLine } from '../../kits/account/index.ts';
import { saveProfile, type ProfileRecord } from '../profile-record.ts';
import { t } from '../words.ts';

const LEAST_CHARACTERS = 10;

export function passwordPanel(ctx: ScreenContext, record: ProfileRecord): HTMLElement {
  const password = (autocomplete: string, placeholder: string) =>
    h('input', { type: 'password', dir: 'ltr', autocomplete, placeholder });
  const current = password('current-password', t('profile.28'));
  const next = password('new-password', t('profile.29'));
  const repeat = password('new-password', t('profile.30'));
  const currentField = field(t('profile.25'), current);
  const heading = h('h2');
  const note = h('p.muted', t('profile.24'));
  const save = h('button.primary', { type: 'submit' }, t('save'));
  const line = statusLine();
  const again = button('primary', t('sign_in_again'), () => ctx.window.signInAgain());
  again.hidden = true;

  function showMode(creates: boolean, asksCurrent: boolean) {
    fill(heading, t(creates ? 'profile.22' : 'profile.23'));
    note.hidden = creates;
    currentField.hidden = !asksCurrent;
  }
  const enable = () => void (save.disabled = !next.value);
  showMode(false, true);
  enable();
  record.follow(({ auth_provider, has_password }) => {
    showMode(!!auth_provider && auth_provider !== 'email' && !has_password, has_password !== false);
  });

  async function change() {
    status(line);
    if (!next.value) return;
    if (next.value !== repeat.value) return status(line, t('profile.45'), 'error');
    if (!(await ctx.confirm(t('acc_profile_pw_confirm'), { ok: t('save') }))) return;
    try {
      const profile = await record.fresh();
      if (!profile) return status(line, t('profile.47'), 'error');
      const saved = await saveProfile(ctx, {
        full_name: profile.full_name,
        ai_personality: profile.ai_personality,
        ai_response_length: profile.ai_response_length,
        ...(!currentField.hidden && { current_password: current.value }),
        new_password: next.value,
      });
      for (const box of [current, next, repeat]) box.value = '';
      record.merge(saved);
      status(line, t('acc_profile_pw_done'), 'ok');
      again.hidden = false;
      again.focus();
    } catch (failure) {
      status(line, errorText(failure, t('profile.47')), 'error', failure);
    } finally {
      enable();
    }
  }

  const onsubmit = whenSubmitted(() => !save.disabled && whileSent(save, change));
  return h(
    'form.ns-card.ns-stack',
    { noValidate: true, onsubmit, oninput: enable },
    heading,
    note,
    currentField,
    field(t('profile.26'), next, t('acc_profile_sec_password_rule', { n: LEAST_CHARACTERS })),
    field(t('profile.27'), repeat),
    h('.ns-row', save, line, again),
  );
}
