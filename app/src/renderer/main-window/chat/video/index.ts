// Videos that agents render on this computer, shown beside the conversation.
import './video.css';
import { qv2 } from '../../../shared/qv2.ts';
import { sidePane } from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { afterAction, afterProgress, type Renders } from './renders.ts';
import { paintVideoTab, pauseWhenUnseen } from './video-tab.ts';

let renders: Renders = { running: [] };

export function startVideo() {
  qv2.onVideoProgress((progress) => take(afterProgress(renders, progress)));
  qv2.onActionDone((done) => take(afterAction(renders, done)));
  sidePane.onChange(pauseWhenUnseen);
  // keeps the renders, which go on, but not the finished video, which belongs to the business that was left
  onPlace('business', () => take({ running: renders.running }));
}

function take(next: Renders) {
  if (next === renders) return;
  renders = next;
  paintVideoTab(renders);
}
