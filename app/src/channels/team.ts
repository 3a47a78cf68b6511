/** The live team (the team canvas), in the main window and in a window of its own. */
import { tellWindow } from '../foundation/event-hub.ts';
import { asFields, textOrJson } from '../foundation/outside-values.ts';
import {
  canvasInSight,
  currentPlace,
  hidePlacedPage,
  movePlacedPage,
  openFeedItem,
  openPlacedPageInBrowser,
  placedBounds,
  reloadPlacedPage,
  showPlacedPage,
} from '../pages/placed-pages.ts';
import { businessOfPage, isCanvas } from '../pages/live-team.ts';
import { endFilesOf, readingOf } from '../pages/team-files.ts';
import { openTeam } from '../pages/team-window.ts';
import { listenToTeam, sendFromTeam, takeBack, whenNotSent } from '../runs/team-messages.ts';
import { NOT_ARRIVED } from '../shared/no-answer.ts';
import { canvasChannels, type TeamMessage } from '../shared/records/team.ts';
import { shell, type Sender } from '../shell/index.ts';
import { inWindowPixels } from './pages.ts';
import { answer } from './registry.ts';

export function registerTeamChannels() {
  answer('embed:show', (name, rect) => showPlacedPage(textOrJson(name), inWindowPixels(rect)));
  answer('embed:place', (rect) => movePlacedPage(inWindowPixels(rect)));
  answer('embed:hide', hidePlacedPage);
  answer('embed:reload', reloadPlacedPage);
  answer('embed:browser', openPlacedPageInBrowser);
  answer('embed:place-of', currentPlace);
  answer('embed:bounds', placedBounds);

  answer('team:feed-open', (key) => openFeedItem(textOrJson(key)));
  answer('team:open', async () => {
    await openTeam();
    return true;
  });

  hearCanvas(canvasChannels.listen, ({ page }) => {
    endFilesOf(page);
    listenToTeam(page);
  });
  hearCanvas(canvasChannels.send, ({ address }, given) => {
    const message = given as TeamMessage;
    const read = message.files?.map((file) => (typeof file === 'string' ? readingOf(file) : file));
    sendFromTeam(businessOfPage(address), message, read && Promise.all(read));
  });
  whenNotSent((business, { status = 0, lost = NOT_ARRIVED }) => {
    const seen = canvasInSight();
    if (seen && businessOfPage(seen.address) === business) return; // the visible canvas shows the failure itself
    tellWindow('team:not-sent', business, { status, code: status ? '' : lost });
  });
  hearCanvas(canvasChannels.takeBack, (_sender, id) => takeBack(textOrJson(id)));
  hearCanvas(canvasChannels.feed, (_sender, feed) => tellWindow('team:feed', asFields(feed)));
  hearCanvas(canvasChannels.openAgent, (_sender, agent, conversation) => {
    const agentId = idOf(agent, 80);
    if (agentId) tellWindow('team:open-agent', agentId, idOf(conversation, 120));
  });
}

/** Listens to messages of the live team's page, and ignores those of other pages. */
function hearCanvas(channel: string, listener: (sender: Sender, ...values: unknown[]) => void) {
  shell.channels.receive(channel, (sender, ...values) => {
    if (isCanvas(sender.address)) listener(sender, ...values);
  });
}

/** The id, or "" if it isn't valid. */
function idOf(given: unknown, longest: number): string {
  const id = textOrJson(given);
  return id.length <= longest && /^[\w-]+$/.test(id) ? id : '';
}
