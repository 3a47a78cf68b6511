// The owner's account: profile, security, email senders, email recipients, and data.
import './profile.css';
import { h, loadedView, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { tabs } from '../kits/account/index.ts';
import { dataTab } from './data/data-tab.ts';
import { detailsForm } from './details/details-tab.ts';
import { emailTab } from './email/email-tab.ts';
import { loadProfile, profileRecord } from './profile-record.ts';
import { recipientsTab } from './recipients/recipients-tab.ts';
import { securityTab } from './security/security-tab.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const record = profileRecord(() => profile.fresh());
  const form = detailsForm(ctx, record);
  const profile = loadedView(ctx, {
    key: 'profile',
    load: () => loadProfile(ctx),
    paint(answer) {
      record.take(answer);
      return form;
    },
    failed: t('profile_load_failed'),
  });
  const tab = (id: string, label: string, content: () => HTMLElement) => ({
    id,
    label,
    paint: (panel: HTMLElement) => panel.append(content()),
  });
  const sections = tabs([
    tab('profile', t('profile.50'), () => profile.node),
    tab('security', t('acc_profile_sec_page_title'), () => securityTab(ctx, record)),
    tab('email', t('acc_profile_email_title'), () => emailTab(ctx)),
    tab('recipients', t('profile.verifiedRecipients.title'), () => recipientsTab(ctx)),
    tab('data', t('acc_profile_tab_data'), () => dataTab(ctx)),
  ]);
  root.append(h('.ns-page', sections.node));
  return { refresh: profile.reload, placeOf: sections.current };
}
