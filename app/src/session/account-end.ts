/** Removes from this computer what the next account mustn't find. Files of one account, such as its drafts, stay. */
import { clearJournal } from '../local-actions/journal.ts';
import { stopAllLeft } from '../local-actions/left-running.ts';
import { dropFiles } from '../pages/team-files.ts';
import { endBypass } from '../permissions/policy-changes.ts';
import { forgetChanges } from '../platform/change-register.ts';
import { forgetMessages } from '../runs/messages.ts';
import { forgetTeamMessages } from '../runs/team-messages.ts';
import { forgetBearer } from '../screen-bridges/session-bearer.ts';
import { forgetDevice } from '../settings/settings-record.ts';
import { clearWebSessions } from './web-sessions.ts';

/** Called at the sign-out and when the account or the platform changes. Without `pages`, web pages stay as they are. */
export async function endAccount({ pages = true } = {}) {
  forgetDevice();
  forgetBearer();
  forgetMessages();
  forgetTeamMessages();
  dropFiles();
  forgetChanges();
  endBypass();
  clearJournal();
  void stopAllLeft().catch(console.error);
  if (pages) await clearWebSessions();
}
