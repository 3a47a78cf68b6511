// Additions to the chat column beside a screen: its divider and, beside the live team, the activity feed.
import './team-dock.css';
import { toast } from '../../../controls/toast.ts';
import { reportLateFailure } from '../../../controls/late-failures.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { joined } from '../../../words/figures.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, tf } from '../../../words/lookup.ts';
import { businessDisplayName, businesses } from '../../ground/businesses/index.ts';
import { startColumnWidth } from './column-width.ts';
import { startTeamFeed } from './team-feed.ts';

export function startTeamDock() {
  startColumnWidth();
  startTeamFeed();
  qv2.onTeamFileNotSaved((why) =>
    toast(tf('download_failed', { status: friendlyError({ message: why }) }), 'error'),
  );
  qv2.onTeamNotSent((business, why) => tellOnce(placeIn(business), why));
}

function placeIn(business: string) {
  const other = business !== businesses.selected && businesses.items.find(({ id }) => id === business);
  return joined(t('team_live_title'), other && businessDisplayName(other));
}

const told = new Set<string>();

/** Shows the same failure only once in ten seconds: a task for many agents fails once for each. */
function tellOnce(place: string, failure: object) {
  const why = friendlyError(failure);
  const words = place + why;
  if (told.has(words)) return;
  told.add(words);
  setTimeout(() => told.delete(words), 10_000);
  reportLateFailure(place, why, failure);
}
