// A stand-in for the hosted platform: `npm start` runs it as a process of its own, tests start one inside the test.
import { accessRequests } from './waiting/access-requests.ts';
import { accountControls } from './accounts/account-controls.ts';
import { openAccounts, practiceAccounts } from './accounts/accounts.ts';
import { approvalPage } from './accounts/approval-page.ts';
import { arrangementRoutes } from './businesses/arrangement.ts';
import { attachments } from './conversations/attachments.ts';
import { openBusinesses } from './businesses/businesses.ts';
import { openConnections } from './connections/connections.ts';
import { controlPage } from './control-page/control-page.ts';
import { conversationGroupRoutes, groupedConversationsAtStart } from './conversations/conversation-groups.ts';
import { conversationHistory } from './conversations/conversation-history.ts';
import { openConversationStore } from './conversations/conversation-store.ts';
import { openConversations } from './conversations/conversations.ts';
import { crashReports } from './accounts/crash-reports.ts';
import { documentRoutes } from './documents/index.ts';
import { delegationRoutes } from './conversations/delegations.ts';
import { echoRoutes } from './doors/echo.ts';
import { makeLargeBusiness } from './businesses/large-business.ts';
import { livePictures } from './conversations/live-pictures.ts';
import { openLocalActions, routesOfStanding, type Devices } from './local-actions/local-actions.ts';
import { privateMedia } from './media/index.ts';
import { voiceRoutes } from './media/voice.ts';
import { openNeeds } from './waiting/needs.ts';
import { openOwnerSettings } from './accounts/owner-settings.ts';
import { pageRoutes } from './pages/index.ts';
import { panelRoutes } from './panels/index.ts';
import { planAtStart } from './panels/spending.ts';
import type { Phones } from './panels/whatsapp.ts';
import { conversationsAtStart } from './conversations/ready-conversations.ts';
import { addReadyWaiting } from './waiting/ready-waiting.ts';
import { startServer, type Server } from './server/server.ts';
import { smallWebsiteRoutes } from './pages/small-website.ts';
import { openWaiting } from './waiting/waiting.ts';

export { practiceAccounts } from './accounts/accounts.ts';
export { readyGroups } from './conversations/conversation-groups.ts';
export { largeBusiness } from './businesses/large-business.ts';
export { readyConversations } from './conversations/ready-conversations.ts';
export { practiceFiles } from './scenes/work-in-folder.ts';
export type { Echo } from './doors/echo.ts';
export type { PlayedAnswer, ReceivedRequest } from './server/server.ts';

/** The port of `npm start`. It stays the same because the app keeps the open business under the platform's address. */
export const practicePort = 47600;

export type PracticePlatform = Awaited<ReturnType<typeof startPracticePlatform>>;

/** Port 0 takes any free one. With a `folder` the conversations outlive the process; else they start the same each time. */
export async function startPracticePlatform({ port = 0, folder = '' } = {}) {
  const server = await startServer(port);
  const devices: Devices = new Map();
  let areas = openAreas(server, folder, devices);
  const { address, secondAddress, speakHttps, answer, requests, unknownRoutes, goAway } = server;
  const controls = Object.fromEntries(
    Object.keys(areas.controls).map((name) => [
      name,
      (...values: unknown[]) => Reflect.get(areas.controls, name)(...values),
    ]),
  ) as typeof areas.controls;
  return {
    ...{ address, secondAddress, speakHttps, answer, requests, unknownRoutes, goAway },
    ...controls,
    /** As fresh as after the start, under a running app: its session and its device stay, and its long poll stays held. */
    reset() {
      areas.end();
      areas = openAreas(server, folder, devices);
      server.reset(routesOfStanding);
    },
    async stop() {
      areas.end();
      await server.stop();
    },
  };
}

function openAreas(server: Server, folder: string, devices: Devices) {
  const accounts = openAccounts(server.address, (): void => localActions.wakePolls());
  const businesses = openBusinesses(accounts);
  const waiting = openWaiting(businesses);
  const connections = openConnections(accounts);
  const localActions = openLocalActions(accounts, devices);
  const store = openConversationStore(folder, () => [
    ...conversationsAtStart(),
    ...groupedConversationsAtStart(),
  ]);
  const settings = openOwnerSettings(accounts, businesses);
  const plan = planAtStart();
  const phones: Phones = new Map();
  const account = accountControls(plan, phones, settings);
  const needs = openNeeds(store, waiting, connections, settings.isAlwaysApproved);
  const conversations = openConversations(store, businesses, localActions, needs, server.goAway);
  server.useRoutes({
    ...accounts.routes,
    ...settings.routes,
    ...businesses.routes,
    ...waiting.routes,
    ...connections.routes,
    ...accessRequests(businesses, waiting, connections),
    ...localActions.routes,
    ...crashReports(accounts),
    ...smallWebsiteRoutes,
    ...pageRoutes(accounts),
    ...attachments(accounts),
    ...privateMedia(server, accounts, store),
    ...livePictures(businesses),
    ...documentRoutes(accounts),
    ...voiceRoutes(accounts),
    ...echoRoutes(accounts),
    ...conversations.routes,
    ...arrangementRoutes(businesses),
    ...delegationRoutes(store, businesses, conversations),
    ...conversationGroupRoutes(businesses),
    ...conversationHistory(store, businesses, conversations),
    ...panelRoutes(server, accounts, businesses, connections, { plan, phones }),
    ...approvalPage(server.address, accounts),
    ...controlPage(server, accounts, localActions, conversations, connections, account),
  });

  const { sessionToken, expireSession, approveCode, refuseCode, expireCode } = accounts;
  const controls = {
    sessionToken,
    expireSession,
    restoreSession: accounts.restoreSession,
    approveCode,
    refuseCode,
    expireCode,
    ...account.changes,
    addWaiting: waiting.addWaiting,
    addReadyWaiting: () => store.saveOnce(() => addReadyWaiting(store, waiting, needs)),
    endWaiting: waiting.endWaiting,
    addAccount: connections.addAccount,
    forgetDevice: localActions.forgetDevice,
    queueAction: localActions.queueAction,
    addConversation: store.add,
    /** The first practice owner gets a third business. */
    addLargeBusiness: () =>
      businesses.add(store.saveOnce(() => makeLargeBusiness(practiceAccounts[0]!.id, store))),
    withdrawActions: localActions.withdraw,
    endRun: conversations.endRun,
  };
  return { controls, end: conversations.endAllRuns };
}
