// What nearly every launch and test needs of the practice platform. Always loaded; the areas build on it.
import { accessRequests } from './waiting/access-requests.ts';
import { accountControls } from './accounts/account-controls.ts';
import { openAccounts, practiceAccounts } from './accounts/accounts.ts';
import { activityFeed, standingLists } from './conversations/activity-feed.ts';
import { approvalPage } from './accounts/approval-page.ts';
import { arrangementRoutes } from './businesses/arrangement.ts';
import { attachments } from './conversations/attachments.ts';
import { openBusinesses } from './businesses/businesses.ts';
import { openConnections } from './connections/connections.ts';
import { conversationGroupRoutes, groupedConversationsAtStart } from './conversations/conversation-groups.ts';
import { conversationHistory } from './conversations/conversation-history.ts';
import { openErrands } from './errands/errands.ts';
import { openConversationStore } from './conversations/conversation-store.ts';
import { openConversations } from './conversations/conversations.ts';
import { crashReports } from './accounts/crash-reports.ts';
import { delegationRoutes } from './conversations/delegations.ts';
import { jobResults } from './local-actions/job-results.ts';
import { makeLargeBusiness } from './businesses/large-business.ts';
import { makeNewBusiness } from './businesses/new-business.ts';
import { makeSchool } from './businesses/school.ts';
import { longTalk } from './businesses/long-talk.ts';
import { schoolWork } from './businesses/school-work.ts';
import { livePictures } from './conversations/live-pictures.ts';
import { openLocalActions, type Devices } from './local-actions/local-actions.ts';
import { openNeeds } from './waiting/needs.ts';
import { openOwnerSettings } from './accounts/owner-settings.ts';
import { openPlans } from './credits-and-budgets/plan.ts';
import { phonesAtStart } from './whatsapp/phones.ts';
import { conversationsAtStart } from './conversations/ready-conversations.ts';
import { addReadyWaiting } from './waiting/ready-waiting.ts';
import type { Server } from './server/server.ts';
import { addOtherBusinesses, standingRoutes } from './businesses/standings.ts';
import { openWaiting } from './waiting/waiting.ts';

/** Passed to each area when it is opened. */
export type Ground = ReturnType<typeof openGround>['ground'];

export function openGround(server: Server, folder: string, devices: Devices) {
  const shared = sharedStores();
  const plans = openPlans();
  const accounts = openAccounts(server.address, plans, (): void => localActions.wakePolls());
  const businesses = openBusinesses(accounts);
  const waiting = openWaiting(businesses);
  const errands = openErrands();
  const connections = openConnections(accounts, errands);
  const localActions = openLocalActions(accounts, devices, server.now);
  const store = openConversationStore(folder, () => [
    ...conversationsAtStart(),
    ...groupedConversationsAtStart(),
  ]);
  const settings = openOwnerSettings(accounts, plans, businesses);
  const account = accountControls(plans, shared(phonesAtStart), settings);
  const needs = openNeeds(store, waiting, connections, settings.isAlwaysApproved);
  const conversations = openConversations(store, businesses, localActions, needs, server.goAway);
  const routes = {
    ...accounts.routes,
    ...settings.routes,
    ...businesses.routes,
    ...waiting.routes,
    ...connections.routes,
    ...accessRequests(businesses, waiting, connections),
    ...localActions.routes,
    ...jobResults(accounts, localActions, store),
    ...crashReports(accounts),
    ...attachments(accounts),
    ...livePictures(businesses),
    ...conversations.routes,
    ...activityFeed(store, businesses, conversations, waiting, shared(standingLists)),
    ...standingRoutes(businesses, waiting),
    ...arrangementRoutes(businesses),
    ...delegationRoutes(store, businesses, conversations),
    ...conversationGroupRoutes(businesses),
    ...conversationHistory(store, businesses, conversations),
    ...approvalPage(server.address, accounts),
  };

  const { sessionToken, expireSession, approveCode, refuseCode, expireCode } = accounts;
  const controls = {
    sessionToken,
    expireSession,
    approveCode,
    refuseCode,
    expireCode,
    ...account.changes,
    addWaiting: waiting.addWaiting,
    addReadyWaiting: () => store.saveOnce(() => addReadyWaiting(store, waiting, needs)),
    endWaiting: waiting.endWaiting,
    addAccount: connections.addAccount,
    finishErrand: errands.finish,
    refuseErrand: errands.refuse,
    errandsEndThemselves: errands.endThemselves,
    addManyServices: connections.addManyServices,
    forgetDevice: localActions.forgetDevice,
    queueAction: localActions.queueAction,
    addConversation: store.add,
    /** Adds a third business for the first practice owner. */
    addLargeBusiness: () =>
      businesses.add(store.saveOnce(() => makeLargeBusiness(practiceAccounts[0]!.id, store))),
    /** Adds a business with portraits, departments and goals, for the team canvas. */
    addSchool() {
      businesses.add(makeSchool(practiceAccounts[0]!.id));
      const isKept = store.all().some(({ id }) => id === schoolWork()[0]!.id);
      if (!isKept) store.addEarlier([longTalk(), ...schoolWork()]);
    },
    /** Adds a business whose only agent is the agent manager, to which later agents report. */
    addNewBusiness: () => businesses.add(makeNewBusiness(practiceAccounts[0]!.id)),
    addOtherBusinesses: () =>
      store.saveOnce(() => addOtherBusinesses(practiceAccounts[0]!.id, businesses, store, waiting, needs)),
    withdrawActions: localActions.withdraw,
    endRun: conversations.endRun,
  };
  const ground = {
    server,
    accounts,
    plans,
    ownerSettings: settings,
    businesses,
    waiting,
    needs,
    errands,
    connections,
    localActions,
    conversationStore: store,
    conversations,
    shared,
  };
  function end() {
    errands.end();
    conversations.endAllRuns();
  }
  return { ground, routes, controls, account, end };
}

/**
 * `shared(openAppStore)` returns the same store to every area. It is created on first use, and anew after the practice
 * platform was reset.
 */
function sharedStores() {
  const stores = new Map<unknown, unknown>();
  return <Store>(open: () => Store): Store => {
    if (!stores.has(open)) stores.set(open, open());
    return stores.get(open) as Store;
  };
}
