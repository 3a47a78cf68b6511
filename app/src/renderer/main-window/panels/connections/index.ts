// The outside services that agents work with: which can be connected, which are connected, and who may use them.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./plugins-page.ts'));

const openConnections = () => panel.open((it) => it.openPlugins());

export function startConnections() {
  offerPanel('btn-connections', openConnections, 'connections_title');
}
