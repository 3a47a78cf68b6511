/** What an account leaves on this computer, in memory, in files and with the pages. All of it ends here, its device too. */
import { clearJournal } from '../local-actions/journal.ts';
import { dropFiles } from '../pages/team-files.ts';
import { endBypass } from '../permissions/policy-changes.ts';
import { forgetChanges } from '../platform/change-register.ts';
import { forgetMessages } from '../runs/messages.ts';
import { forgetTeamLine } from '../runs/team-line.ts';
import { forgetBearer } from '../screen-bridges/session-bearer.ts';
import { forgetDevice } from '../settings/settings-record.ts';
import { clearWebSessions } from './web-sessions.ts';

/** The owner signs out, another one signs in, or this computer goes to another platform. */
export async function endAccount({ pages = true } = {}) {
  forgetDevice();
  forgetBearer();
  forgetMessages();
  forgetTeamLine();
  dropFiles();
  forgetChanges();
  endBypass();
  clearJournal();
  if (pages) await clearWebSessions();
}
