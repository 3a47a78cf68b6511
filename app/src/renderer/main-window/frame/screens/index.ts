// Shows the business screens: one at a time, alone or with a suitable agent beside it.
import './screens.css';
import { SCREENS, screenNames } from '../../../screens/registry.ts';
import { startLiveTeam } from './live-team.ts';
import { screens, startScreenPane } from './screen-pane.ts';

export { stepCanvasAside } from './live-team.ts';
export { closeEmbed, openEmbed, screens } from './screen-pane.ts';

export function startScreens() {
  startScreenPane();
  startLiveTeam();
  for (const name of screenNames) {
    const { load } = SCREENS[name];
    if (load) screens.offer(name, load);
  }
}
