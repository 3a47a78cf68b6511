// What the window's page is made of, in the order in which it starts.
import '../look/base.css';
import './window.css';

import { startIcons } from '../look/icons.ts';
import { startErrorReports } from '../shared/error-reports.ts';
import { startSheets } from '../shared/sheets.ts';
import { startTooltip } from '../shared/tooltip.ts';
import { loadSidebar, startAgents } from './agents/index.ts';
import { startApps } from './apps-list/index.ts';
import { startBusinesses } from './businesses/index.ts';
import { revealApproval, revealLocalCard, startCards } from './cards/index.ts';
import { boxDraft, drafts, editBox, fillCommands, startComposer } from './composer/index.ts';
import {
  goToConversation,
  openConversation,
  selectAgent,
  startConversations,
} from './conversations/index.ts';
import { startDevice } from './device/index.ts';
import { destinations, startLayout } from './layout/index.ts';
import { startLiveBrowser } from './live-browser/index.ts';
import { startLocalActivity } from './local-activity/index.ts';
import { startMade } from './made/index.ts';
import { showWaitingCount, startNavigation } from './navigation/index.ts';
import { startNotices } from './notices/index.ts';
import { startPermissions } from './permissions/index.ts';
import { startPlanCard } from './plan/index.ts';
import { startPolicy } from './policy/index.ts';
import { startPreview } from './preview/index.ts';
import { sayAside, startRun, unknownEvents } from './run/index.ts';
import { screens, startScreens } from './screens/index.ts';
import { openSettings, startSettings } from './settings/index.ts';
import { boot, startSignIn } from './sign-in/index.ts';
import { startSplitView } from './split-view/index.ts';
import { startTeamDock } from './team-dock/index.ts';
import { startTranscript } from './transcript/index.ts';
import { startTurns } from './turns/index.ts';
import { startVideo } from './video/index.ts';
import { startWaiting } from './waiting/index.ts';
import { openChanges, openPlaceMenu, startWorkPlace } from './work-place/index.ts';

startErrorReports();
startSheets();
startSettings();
startIcons();
startTooltip();
startLayout();
startNavigation();
startApps();
startPreview();
startSignIn();
startTranscript({ boxDraft, editBox, sayAside });
startRun({ keepNote: drafts.add });
startPolicy();
startComposer({ openConversation });
startCards();
startBusinesses({ openAgents: loadSidebar });
startConversations();
startMade();
startTurns();
startLiveBrowser();
startWorkPlace();
fillCommands({ folder: openPlaceMenu, changes: openChanges });
startAgents();
startPlanCard();
startScreens();
startTeamDock();
startSplitView();
startNotices({
  selectAgent,
  goToConversation,
  revealApproval,
  revealLocalCard,
  openUpdates: () => openSettings('desktop'),
});
startWaiting({ showCount: showWaitingCount });
startPermissions();
startLocalActivity();
startDevice({ unknownEvents });
startVideo();
void boot();

// for journeys and pictures, which ask what is offered and stand in for what isn't
Object.assign(window, { destinations, screens });
