// What the chat column gains beside a screen: its divider and, beside the live team, what is happening now.
import './team-dock.css';
import { toast } from '../../../controls/toast.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { tf } from '../../../words/lookup.ts';
import { startColumnWidth } from './column-width.ts';
import { startTeamFeed } from './team-feed.ts';

export function startTeamDock() {
  startColumnWidth();
  startTeamFeed();
  qv2.onTeamFileNotSaved((why) =>
    toast(tf('download_failed', { status: friendlyError({ message: why }) }), 'error'),
  );
}
