// The live view of the agent's browser or computer. The owner can take control of the browser ("the wheel").
import { late } from '../../../shared/late.ts';
import { onPlace, place, whenSettled } from '../../ground/place/index.ts';
import { onStep } from '../run/index.ts';
import { beforeSignOut } from '../../ground/sign-in/index.ts';

const view = late(
  () => import('./live-view.ts'),
  (it) => it.startLiveView(),
);

export function startLiveBrowser() {
  const closeLiveBrowse = () => view.useIfRequested((it) => it.closeLiveBrowse());
  onStep(({ event_type: type, metadata }, _words, { runId }) => {
    if ((type !== 'browser_step' && type !== 'computer_step') || typeof metadata?.live_url !== 'string')
      return;
    const onComputer = type === 'computer_step' || metadata.lane === 'computer';
    const [agentId, path] = [place.agentId, metadata.live_url];
    void view.use((it) =>
      it.openLiveBrowse(agentId, path, { lane: onComputer ? 'computer' : 'browser', runId }),
    );
  });
  whenSettled.fill(
    'liveView',
    ({ kind }) => kind === 'terminal' && void view.useIfRequested((it) => it.endLiveBrowse()),
  );
  onPlace('left', () => void closeLiveBrowse());
  beforeSignOut(closeLiveBrowse);
}
