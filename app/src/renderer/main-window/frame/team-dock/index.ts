// What the chat column gains beside a screen: its divider and, beside the live team, what is happening now.
import './team-dock.css';
import { startColumnWidth } from './column-width.ts';
import { startTeamFeed } from './team-feed.ts';

export function startTeamDock() {
  startColumnWidth();
  startTeamFeed();
}
