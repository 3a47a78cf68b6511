// The apps that the owner has built or may use.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

export { appCatalogue, onAppCatalogue, readApps } from './app-catalogue.ts';
export { appIsPublished } from './published.ts';

const panel = lateWithWords(() => import('./apps-panel.ts'));

export function startMyApps() {
  offerPanel('btn-apps', () => panel.open((it) => it.openApps()));
}
