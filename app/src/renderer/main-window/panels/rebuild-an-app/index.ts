// The panel for rebuilding another application from a capture of its screens.
import { $ } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./switching-panel.ts'));
const open = () => panel.open((it) => it.openSwitching());

export function startSwitching() {
  offerPanel('btn-switching', open);
  qv2.switching.onShow(() => $('view-main').checkVisibility() && void open());
}
