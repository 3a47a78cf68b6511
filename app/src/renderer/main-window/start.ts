// Starts the parts of the main window, in this order.
import '../look/base.css';
import '../controls/controls.css';
import './window.css';

import { startIcons } from '../look/icons.ts';
import { startErrorReports } from '../shared/error-reports.ts';
import { loadWhileIdle } from '../shared/late.ts';
import { startOutdated } from '../shared/outdated.ts';
import { followEndKey } from '../shared/long-list.ts';
import { startClickGuard } from '../shared/presses.ts';
import { startDateFields } from '../controls/date-fields.ts';
import { toastVanishingErrors } from '../controls/vanishing-errors.ts';
import { startLostFocus } from '../controls/lost-focus.ts';
import { startUncoveredFocus } from '../controls/uncovered-focus.ts';
import { startRowNames } from '../controls/named-rows.ts';
import { startSheets } from '../controls/sheets.ts';
import { startTooltip } from '../controls/tooltip.ts';
import { loadSidebar, startAgents } from './chat/agents/index.ts';
import { goTo, inBusinessOf, startAllBusinesses } from './panels/all-businesses/index.ts';
import { startApps } from './frame/apps-list/index.ts';
import { startBusinesses } from './ground/businesses/index.ts';
import { revealApproval, revealLocalCard, startCards } from './chat/cards/index.ts';
import {
  boxDraft,
  drafts,
  editBox,
  fillCommands,
  startComposer,
  steerInSight,
  showMessagesOfOtherPages,
} from './chat/composer/index.ts';
import {
  goToConversation,
  loadIntoChat,
  selectAgent,
  startConversations,
} from './chat/conversations/index.ts';
import { startConnections } from './panels/connections/index.ts';
import { startDevice } from './ground/device/index.ts';
import { startFlows } from './panels/flows/index.ts';
import { startGoals } from './panels/goals/index.ts';
import { startLayout } from './ground/layout/index.ts';
import { startLiveBrowser } from './chat/live-browser/index.ts';
import { startLocalActivity } from './panels/on-this-computer/index.ts';
import { startMailbox } from './panels/mailbox/index.ts';
import { startMade } from './chat/made/index.ts';
import {
  markCommandButtons,
  showLinkCount,
  showWaitingCount,
  startNavigation,
} from './frame/navigation/index.ts';
import { startMyApps } from './panels/my-apps/index.ts';
import { startNotices } from './ground/notices/index.ts';
import { startOrgTree } from './panels/team-structure/index.ts';
import { startOverview } from './panels/business-overview/index.ts';
import { startPermissions } from './panels/permissions/index.ts';
import { accountPlanName, startPlanCard } from './frame/plan/index.ts';
import { startPolicy } from './ground/policy/index.ts';
import { startPreview } from './ground/preview/index.ts';
import { sayAside, startRun, unknownEvents } from './chat/run/index.ts';
import { startRunsLog } from './panels/activity-log/index.ts';
import { startScreens } from './frame/screens/index.ts';
import { startSettings } from './frame/settings/index.ts';
import { boot, startSignIn, whenSignedIn } from './ground/sign-in/index.ts';
import { startSiteLogins } from './panels/vault/index.ts';
import { startSkills } from './panels/skills/index.ts';
import { startSpending } from './panels/credits-and-budgets/index.ts';
import { startSplitView } from './frame/split-view/index.ts';
import { startSwitching } from './panels/rebuild-an-app/index.ts';
import { openTasks, startTasks } from './panels/background-tasks/index.ts';
import { startTeamDock } from './frame/team-dock/index.ts';
import { startTranscript } from './chat/transcript/index.ts';
import { startTriggers } from './panels/triggers/index.ts';
import { startTurns } from './chat/turns/index.ts';
import { openUpdates, startUpdates } from './panels/updates/index.ts';
import { startRepeatQuestion } from './frame/repeat-question/index.ts';
import { startUnsavedWork } from './frame/unsaved-work/index.ts';
import { startVideo } from './chat/video/index.ts';
import { startWaiting } from './panels/waiting/index.ts';
import { openChanges, openPlaceMenu, startWorkPlace } from './chat/work-place/index.ts';

startErrorReports();
startClickGuard();
followEndKey();
startOutdated(toastVanishingErrors);
startSheets();
startLostFocus();
startUncoveredFocus();
startRowNames();
startDateFields();
startSettings();
markCommandButtons();
startIcons();
startTooltip();
startLayout();
// before all parts that read something of the open business at a sign-in
startBusinesses({ openAgents: loadSidebar });
startNavigation();
startApps();
startPreview();
startSignIn();
startDevice({ unknownEvents }); // early, because later parts use the app info that it reads
startTranscript({ boxDraft, editBox, sayAside });
startRun({ keepNote: drafts.add, steer: steerInSight, openConversation: selectAgent });
startPolicy();
startComposer({ loadIntoChat, selectAgent });
startCards();
startConversations();
startMade();
startTurns();
startLiveBrowser();
startWorkPlace({ openRunningWork: () => openTasks('running') });
fillCommands({ folder: openPlaceMenu, changes: openChanges });
startAgents();
startPlanCard();
startScreens();
startUnsavedWork();
startRepeatQuestion();
startTeamDock();
startSplitView();
startNotices({
  selectAgent,
  goToConversation: (agentId, conversationId) =>
    inBusinessOf(agentId, () => goToConversation(agentId, conversationId)),
  goTo,
  revealApproval,
  revealLocalCard: (asker) => inBusinessOf(asker.agent_id, () => revealLocalCard(asker)),
  openUpdates,
});
startWaiting({ showCount: showWaitingCount });
startAllBusinesses({ showCount: (count) => showLinkCount('btn-all-businesses', count) });
startOverview();
startSpending({ accountPlanName });
startRunsLog();
startTriggers();
startGoals();
startSkills();
startFlows();
startTasks();
startMailbox({ showCount: (count) => showLinkCount('btn-mailbox', count) });
startOrgTree();
startConnections();
startSiteLogins();
startMyApps();
startSwitching();
startPermissions();
startLocalActivity();
startUpdates();
startVideo();
showMessagesOfOtherPages();
whenSignedIn(() => void loadWhileIdle(), { afterMainView: true });
void boot();
