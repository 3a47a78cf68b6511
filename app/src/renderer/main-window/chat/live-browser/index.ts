// What the agent's own browser or computer shows, beside the conversation, and the owner's hand on its wheel.
import './live-view.css';
import { onPlace, place, whenSettled } from '../../ground/place/index.ts';
import { onStep } from '../run/index.ts';
import { beforeSignOut } from '../../ground/sign-in/index.ts';
import { closeLiveBrowse, endLiveBrowse, openLiveBrowse, startLiveView } from './live-view.ts';

export function startLiveBrowser() {
  startLiveView();
  onStep(({ event_type: type, metadata }, _words, { runId }) => {
    if ((type !== 'browser_step' && type !== 'computer_step') || typeof metadata?.live_url !== 'string')
      return;
    const onComputer = type === 'computer_step' || metadata.lane === 'computer';
    openLiveBrowse(place.agentId, metadata.live_url, { lane: onComputer ? 'computer' : 'browser', runId });
  });
  whenSettled.fill('liveView', ({ kind }) => kind === 'terminal' && endLiveBrowse());
  onPlace('left', () => void closeLiveBrowse());
  beforeSignOut(closeLiveBrowse);
}
