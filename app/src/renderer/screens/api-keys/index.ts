// The account's API keys, with which the owner's own code calls the platform. The owner can create and revoke keys. A
// new key is shown only once.
import './api-keys.css';
import { panelSection } from '../../controls/panel-parts.ts';
import { h, acrossBusinesses, secretPanel, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { newButton } from '../kits/account/index.ts';
import { keyForm } from './key-form.ts';
import { keyList } from './key-list.ts';
import { t, tNodes } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const newKey = newButton(t('apiKeysPage.newKey'), () => form.open());
  const backToStart = () => newKey.focus();

  const list = keyList(ctx);
  const reveal = secretPanel(acrossBusinesses(ctx), {
    title: t('apiKeysPage.newKeyTitle'),
    hint: t('apiKeysPage.saveNowWarning'),
    dismiss: t('acc_dismiss'),
    onDismiss: backToStart,
  });
  const form = keyForm(ctx, { showKey: reveal.show, reloadList: list.reload, onCancel: backToStart });

  const intro = h('.ns-row', h('p.muted.ns-grow', t('apiKeysPage.subtitle')), newKey);
  root.append(h('.ns-page', intro, reveal.node, form.node, list.node, usage()));
  return { refresh: list.reload };
}

function usage() {
  const section = panelSection(t('apiKeysPage.usageTitle'));
  section.classList.add('ns-stack');
  section.append(
    h('p.muted', tNodes('apiKeysPage.usageIntro', { header: h('code', { dir: 'ltr' }, 'Authorization') })),
    h('pre.ns-code', { dir: 'ltr' }, 'Authorization: Bearer qv_your_api_key_here'),
  );
  return section;
}
