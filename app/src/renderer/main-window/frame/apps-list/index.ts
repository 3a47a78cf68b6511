// The sidebar's two modes: the agents with the everyday links, or the apps of the open business.
import './apps-list.css';
import { startAppsList } from './apps-list.ts';
import { startSideMode } from './side-mode.ts';

export function startApps() {
  startAppsList();
  startSideMode();
}
