// Messages that the owner sent before this page was loaded, perhaps before the app was restarted. Messages on their way
// are followed, and those that didn't arrive become drafts again.
import type { TeamOutcome } from '../../../shared/records/team.ts';
import type { Mission } from '../live-model/mission-records.ts';
import { S } from '../live-model/store.ts';
import { hearEnds, takeBack } from '../missions/hand-over.ts';
import { dropMission, newMission } from '../missions/missions.ts';
import { forgetUnheard, unheardMessages, whereArrived, type Unheard } from '../missions/unheard-messages.ts';
import { follow, refusalOf } from '../missions/sending.ts';
import { openBusiness } from '../page/platform-access.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { keepDraft } from './drafts.ts';
import { attBack } from './message-files.ts';
import { onTheWay, onTheWayChanged } from './submit.ts';

const missions = new Map<string, Mission>();

/** Starts to follow the messages that were sent before this page was loaded. Call once the agents are loaded. */
export function hearOfEarlier() {
  hearEnds((outcome) => void hear(outcome));
  for (const message of unheardMessages()) if (S.byId.has(message.agentId)) void lookFor(message);
}

/** Shows a message as on its way until it is known whether it arrived. */
async function lookFor(message: Unheard) {
  const { id, agentId, text, written } = message;
  const conversation = { id: message.conversation, isNew: !message.conversation };
  const shown = { id, agentId, text, isQueued: false, conversation };
  onTheWay.add(shown);
  const found = await whereArrived(message);
  onTheWay.delete(shown);
  if (found) {
    Object.assign(conversation, { id: found, isNew: false });
    if (!S.conv.has(agentId)) S.conv.set(agentId, found);
  } else {
    keepDraft(agentId, id, written);
    tellOnce(t(found === '' ? 'notSent' : 'noAnswer'));
  }
  forgetUnheard(id);
  onTheWayChanged.tell(shown);
}

async function hear(outcome: TeamOutcome) {
  const { id, business, agentId, written, files, status, data } = outcome;
  if (business !== openBusiness()) return; // the page of that business will handle it
  const mission = missions.get(id);
  if (status === undefined) {
    if (S.byId.has(agentId) && !mission) missions.set(id, newMission(agentId, written, 'live'));
    return;
  }
  missions.delete(id);
  if (status === 200) {
    if (mission && data) await follow(mission, Promise.resolve(outcome));
    // after a restart of the app, the platform's answer (`data`) is missing: the run then shows like one begun
    // elsewhere
    else if (mission) dropMission(mission, false);
    return;
  }
  if (mission) dropMission(mission, true);
  attBack(agentId, files);
  keepDraft(agentId, id, written);
  takeBack(id);
  tellOnce(refusalOf(outcome) || t('notSent'));
}

const told = new Set<string>();

/** Shows the same error only once within two seconds, because many messages may fail for the same reason. */
function tellOnce(words: string) {
  if (told.has(words)) return;
  told.add(words);
  setTimeout(() => told.delete(words), 2000);
  toast(words);
}
