// Usernames and passwords for websites. Agents use a login by its name, "vault:shop/password". No password is shown.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./vault-panel.ts'));

export function startSiteLogins() {
  offerPanel('btn-vault', () => panel.open((it) => it.openVault()));
}
