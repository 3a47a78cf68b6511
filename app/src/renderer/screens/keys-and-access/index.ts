// The owner's secrets on the platform: add, share, replace, revoke. A stored value can't be read back.
import './keys-and-access.css';
import { iconEl } from '../../look/icons.ts';
import { button } from '../../shared/element.ts';
import { h, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { newButton } from '../kits/account/index.ts';
import { secretForm } from './secret-form.ts';
import { secretList } from './secret-list.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const list = secretList(ctx);
  const newSecret = newButton(t('secretsCard.newSecret'), () => {
    form.open();
    newSecret.hidden = true;
  });
  const form = secretForm(ctx, {
    reloadList: list.reload,
    onClose() {
      newSecret.hidden = false;
      newSecret.focus();
    },
  });

  const heading = h(
    '.ns-grow',
    h('h2', t('accountSidebar.globalSecrets')),
    h('p.panel-hint', t('secretsCard.intro')),
  );
  const vault = h('section.ns-stack.vault', h('.ns-row', heading, newSecret), form.node, list.node);
  root.append(h('.ns-page', h('p.muted', t('globalSecretsPage.subtitle')), signIns(ctx), vault));
  return { refresh: list.reload };
}

function signIns({ window }: ScreenContext) {
  const openPanel = window.wayTo('btn-vault');
  return h(
    '.ns-row.muted',
    iconEl('globe', 16),
    h('p.ns-grow', t('acc_keys_local_line')),
    openPanel && button('', t('vault_title'), openPanel),
  );
}
