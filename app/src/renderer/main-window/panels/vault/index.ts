// Usernames and passwords of websites, which agents use by a handle and never see here.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./vault-panel.ts'));

export function startSiteLogins() {
  offerPanel('btn-vault', () => panel.open((it) => it.openVault()));
}
