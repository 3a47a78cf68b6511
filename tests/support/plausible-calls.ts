// One call of every member of `qv2`, the object by which pages call the main process. A new member that returns an
// answer needs a line here.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { route } from '../../app/src/shared/platform-path.ts';
import { practiceAccounts, readyConversations } from '../../practice-platform/index.ts';
import { cancelChooser, chooseFolder, saveAs } from './chooser.ts';
import type { AllCalls, PracticeApp } from './practice-app.ts';

const { id: owner, email, password } = practiceAccounts[0]!;
const maya = 'agent-maya';
const iris = 'agent-iris'; // the practice agent that works for a minute on every message
const { agentId: omar, conversationId: campaign } = readyConversations.of120;
const bytes = new TextEncoder().encode('Flour, 25 kg');

export const signIn = (qv2: AllCalls) => qv2.loginPassword(email, password);

/** Calls the functions of `qv2` that only pass a request on to the platform. */
export async function callThosePassedOn(qv2: AllCalls, app: PracticeApp) {
  for (const family of [agents, conversations, panels, standingWork, connections]) await family(qv2, app);
}

export async function callTheOthers(qv2: AllCalls, app: PracticeApp) {
  for (const family of [account, chat, outsideAccounts, screenCalls, localHands, workPlaces, appItself])
    await family(qv2, app);
}

async function agents(qv2: AllCalls) {
  await qv2.operations();
  await qv2.ensureManager();
  await qv2.marketingAgent();
  await qv2.generateAgent('Gil: takes orders by phone', [{ q: 'With whom?', a: 'Customers' }]);
  const { id } = await qv2.createAgent({ name: 'Gil', role: 'Orders' });
  await qv2.agentGet(id);
  await qv2.agentIdentity(id);
  await qv2.agentTeam(id);
  await qv2.agentCapabilities(id);
  await qv2.setAgentManager(id, omar);
  await qv2.updateAgent(id, { status: 'archived' });
  await qv2.archivedAgents();
  await qv2.sidebarLayout();
  await qv2.sidebarSave({ pinned: [maya] });
  await qv2.sidebarGroups();
  await qv2.setSidebarGroups([{ id: 'group-orders', name: 'Orders' }]);
  await qv2.liveDelegations();
  await qv2.attention();
}

async function conversations(qv2: AllCalls, { platform }: PracticeApp) {
  await qv2.listConversations(omar);
  await qv2.listMessages(omar, campaign);
  await qv2.olderMessages(omar, campaign, `${campaign}-61`);
  await qv2.searchConversations(omar, 'Question 1');
  await qv2.searchAllConversations('Question 1');
  await qv2.updateConversation(omar, campaign, { pinned: true });
  await qv2.archivedConversations();
  await qv2.activityLog(omar, campaign);
  await qv2.branchConversation(omar, campaign, `${campaign}-2`);
  const { rewind_id = '' } = await qv2.rewindConversation(omar, campaign, `${campaign}-3`);
  await qv2.restoreConversation(omar, campaign, rewind_id);

  await qv2.uploadAttachment(omar, 'order.txt', 'text/plain', bytes, { forMessage: true });
  await qv2.composerSuggest(omar, 'How', 'en', [{ role: 'user', content: 'Hello' }]);
  await qv2.composerModel(omar);
  await qv2.composerSetModel(omar, 'practice-quick');
  await qv2.composerSetDepth(omar, 'deep');
  await qv2.composerUsage(omar, campaign);
  await qv2.composerContinueNew(omar, campaign);
  await qv2.browserTakeover(omar, true);
  await qv2.browserInput(omar, { type: 'scroll', direction: 'down' });

  const elsewhere = await fetch(`${platform.address}/api/agents/${iris}/chat/start`, {
    method: 'POST',
    headers: { cookie: `qve2_session=${platform.sessionToken(email)}` },
    body: JSON.stringify({ message: 'Who sells yeast?' }),
  });
  const { run_id } = await elsewhere.json();
  await qv2.steerRun(iris, run_id, 'Organic only');
  await qv2.cancelRun(iris, run_id);

  await qv2.listApprovals(omar, 'en');
  await qv2.decideApproval(
    platform.addWaiting({ type: 'approval', agentId: omar, text: 'Send it' }),
    'approve',
  );
}

async function panels(qv2: AllCalls) {
  await qv2.listTasks(maya);
  await qv2.upcomingTasks();
  await qv2.failedTasks();
  await qv2.taskDetail(maya, 'task-summary');
  await qv2.taskAction(maya, 'task-summary', 'run-now');
  await qv2.reactivateTask('task-reviews', { expected_last_run_id: 'run-reviews' });
  await qv2.listScreens();
  await qv2.listMailbox(maya, { folder: 'inbox' });
  await qv2.updateMail('mail-question', { is_read: true });
  await qv2.sendMail(maya, { to: 'eva@customers.example', subject: 'Saturday', body: 'See you.' });
  await qv2.appThumbnail('app-orders');
  await qv2.timeClockEnabled();

  await qv2.spendLog();
  await qv2.credits();
  await qv2.budgets();
  await qv2.budgetSet('agent', maya, 500, 75);

  await qv2.waRoutedMap();
  await qv2.waVerifyStart('+15550123');
  await qv2.waVerifyCheck('+15550123', '123456');
  await qv2.waVerifyStatus();
  await qv2.waLinkOwner(maya);
}

async function standingWork(qv2: AllCalls) {
  await qv2.listTriggers(maya);
  await qv2.createTrigger(maya, { name: 'New review', trigger_type: 'webhook', status: 'active' });
  await qv2.runTrigger(maya, 'trigger-order');
  await qv2.deleteTrigger(maya, 'trigger-order');

  await qv2.listOrgGoals();
  await qv2.createOrgGoal({ title: 'Open on Sundays' });
  await qv2.updateOrgGoal('goal-costs', { progress: 50 });
  await qv2.listAgentGoals(maya);
  await qv2.createAgentGoal(maya, { title: 'Find a second mill' });
  await qv2.updateAgentGoal(maya, 'goal-answers', { status: 'done' });
  await qv2.runAgentGoal(maya, 'goal-answers');
  await qv2.deleteAgentGoal(maya, 'goal-answers');

  await qv2.listSkills();
  await qv2.createSkill({ title: 'Count the stock' });
  await qv2.updateSkill('skill-offer', { description: 'From the price list' });
  await qv2.setSkillGrants('skill-offer', [omar]);
  await qv2.runSkill('skill-offer', omar, { customer: 'Eva Stern' });
  await qv2.deleteSkill('skill-offer');

  await qv2.listFlows();
  await qv2.createFlow(maya, { title: 'Plan the holidays', steps: [] });
  await qv2.updateFlow('flow-month', { status: 'archived' });
  await qv2.addFlowStep('flow-welcome', { title: 'Say thank you' });
  await qv2.reorderFlowSteps('flow-welcome', ['step-ask', 'step-greet']);
  await qv2.deleteFlowStep('flow-welcome', 'step-ask');
}

async function connections(qv2: AllCalls, { platform }: PracticeApp) {
  await qv2.listInstances();
  await qv2.connectToken('shop', { token: 'pasted' });
  await qv2.disconnectProvider('shop');
  const asking = () => platform.addWaiting({ type: 'access', agentId: omar, text: 'Calendar' });
  await qv2.listRequests(omar);
  await qv2.grantRequest(omar, asking(), 'connection-calendar');
  await qv2.dismissRequest(omar, asking());

  await qv2.listSecrets();
  await qv2.saveSecret('mill_pass', 'rye and spelt');
  await qv2.setSecretGrants('secret-pass', [omar]);
  await qv2.deleteSecret('secret-pass');
}

async function account(qv2: AllCalls) {
  await qv2.sessionState();
  await qv2.reauthorizeDevice();
  await qv2.setLanguage('en');
  await qv2.accountPlan();
  await qv2.accountReferral();
  await qv2.listApps();

  await qv2.businessList();
  await qv2.openBusiness();
  await qv2.businessSelect('business-bakery');
  await qv2.businessOverview();
  await qv2.businessAll();
  const { id } = await qv2.businessSave('Olive Street Catering');
  await qv2.businessMove('agent-clara', id);
  await qv2.businessFile(id);
  await qv2.businessFileSave(id, { about: 'Caters for parties.' });
  await qv2.businessMatterSave('business-bakery', 'matter-oven', { status: 'done' });

  await qv2.settingsProfile();
  await qv2.settingsSetName('Dana L.');
  await qv2.settingsUsage();
  await qv2.settingsNotify();
  await qv2.settingsSetNotify({ channels: ['email'] });
  await qv2.settingsSetDesktopNotify(true);
  await qv2.settingsIdentity();
  await qv2.settingsSetIdentity('olive');
  await qv2.settingsAutoApprove();
  await qv2.settingsAddAutoApprove({ tool: 'mail.send', scope: 'all' });
  await qv2.settingsRemoveAutoApprove({ tool: 'mail.send', scope: 'all' });
  await qv2.settingsExports();
  await qv2.settingsStartExport();
}

async function chat(qv2: AllCalls) {
  await qv2.cancelAttachment('an-upload');
  await qv2.draftWrite(owner, iris, '', { text: 'Who sells', files: [] });
  await qv2.draftRead(owner, iris, '');
  await qv2.draftLeaves(owner, {
    id: 'a-message',
    agentId: iris,
    conversation: '',
    text: 'Who sells',
    files: [],
  });
  await qv2.messagesLeaving(owner);
  await qv2.sentMessage('a-message');
  await qv2.draftHasLeft(owner, 'a-message');
  await qv2.composerMentions('pri', iris);
  await qv2.composerSkills(iris, 'en');
  const started = await qv2.sendChat(iris, { message: 'Who sells rye flour?' });
  if (started.error) throw new Error(started.detail);
  const [conversation = '', run] = [started.conversation?.id, started.followed_run_id];
  await qv2.followRun(iris, conversation, run);
  await qv2.activeRuns();
  await qv2.runningWork([iris]);
  await qv2.unfollowRun(iris, conversation);
}

async function outsideAccounts(qv2: AllCalls) {
  await qv2.listConnectors();
  await qv2.connectOauth('calendar');
  const { attempt_id } = await qv2.oauthStart({ provider: 'drive' });
  await qv2.oauthCheck(attempt_id);
  await qv2.oauthList();
  await qv2.oauthCancel(attempt_id);
  await qv2.connectMcp({ url: 'https://tools.practice.example/mcp' });
  await qv2.instanceGrants('connection-calendar');
  await qv2.setInstanceGrants('connection-calendar', [omar]);
  await qv2.deleteInstance('connection-calendar');
}

async function screenCalls(qv2: AllCalls, app: PracticeApp) {
  await qv2.mediaFetch('/api/agent-media/shop-window.png', 1);
  await qv2.listArtifacts(maya);
  const path = join(app.computer.home, 'prices.pdf');
  await Promise.all([qv2.downloadArtifact({ url: '/api/agents/files/prices.pdf' }), saveAs(app, path)]);
  await qv2.openArtifact(path);
  await qv2.showArtifact(path);

  const echo = '/api/contracts/echo/any';
  await qv2.screen.api('GET', echo);
  await qv2.screen.record({ business: '', path: route`/api/agents/${maya}` });
  await qv2.screen.upload(echo, [{ name: 'order.txt', data: bytes }]);
  await qv2.screen.putChunk('/api/practice/piece', bytes, 'bytes 0-11/12');
  await qv2.screen.stream('events', '/api/practice/events?kind=open');
  await qv2.screen.streamStop('events');
  await qv2.screen.mediaReady();
  await qv2.screen.openWeb('/billing');
  await qv2.screen.realtimeSdp('model-1', 'v=0', 'key-12345');
  await qv2.screen.meetingTts('Good morning');
  await qv2.screen.coreLive();
  await qv2.screen.coreSpeak('Good morning', 'en');
  await qv2.webScreenOrigin();
  await qv2.webScreenFetch({ path: echo });

  await qv2.create.base();
  await qv2.create.call('GET', echo);
  await qv2.create.binary('GET', '/api/uploads/photo.png');
  await qv2.create.upload(echo, { name: 'order.txt', bytes });
  await qv2.create.picture('/api/uploads/photo.png');
  await qv2.create.stream('making', 'POST', '/api/generate/practice-events');
  await qv2.create.streamStop('making');
  await qv2.create.avatarLive('/avatar/maya').catch((failure: Error) => {
    if (!failure.message.includes('not an avatar page')) throw failure; // this platform's address isn't https
  });
  await Promise.all([
    qv2.create.saveFile('/api/uploads/photo.png', 'photo.png'),
    saveAs(app, join(app.computer.home, 'photo.png')),
  ]);
  await Promise.all([
    qv2.create.saveFiles([{ address: `${app.platform.address}/practice/files/a.png`, name: 'a.png' }]),
    saveAs(app, join(app.computer.home, 'a.png')),
  ]);
  await Promise.all([
    qv2.screen.saveBytes('order.txt', bytes),
    saveAs(app, join(app.computer.home, 'order.txt')),
  ]);
}

async function localHands(qv2: AllCalls, app: PracticeApp) {
  const folder = join(app.computer.home, 'Orders');
  mkdirSync(folder);
  await qv2.permissionsGet();
  await qv2.permissionsBeginAnew();
  await qv2.permissionsSetMode('accept_edits');
  await qv2.permissionsSetConfine(false);
  const [{ folders }] = await Promise.all([qv2.permissionsAddFolder(), chooseFolder(app, folder)]);
  await qv2.permissionsFolderAccess(folders[0]!.id, 'write');
  const { rules } = await qv2.permissionsAddRule({ effect: 'deny', kind: 'screenshot' });
  await qv2.permissionsRemoveRule(rules[0]!.id);

  const path = join(folder, 'flour.txt');
  app.platform.queueAction({ kind: 'write_file', payload: { path, content: '25 kg' } });
  await expect.poll(async () => (await app.qv2.activityList()).entries).not.toEqual([]);
  const { entries } = await qv2.activityList();
  await qv2.activityShow(path);
  await qv2.activityUndo(entries[0]!.id);
  const { points } = await qv2.checkpointList();
  await qv2.checkpointPreview(points[0]!.id);
  await qv2.checkpointRestore(points[0]!.id);
  await qv2.checkpointClear();
  await qv2.permissionsRemoveFolder(folders[0]!.id);

  await qv2.featuresList();
  await qv2.setFeature('multi_step', false);
  await qv2.hasTray();
  await qv2.noteUnsavedWork(false);
  await qv2.answerEnding('heard');
  await qv2.answerRepetition('heard');
  await qv2.settleWrite('/api/agents');
  await qv2.controlOptions();
  await qv2.setControlOptions({ ui_automation: false });
  await qv2.controlState();
  await qv2.controlStop();

  await qv2.approvalHost();
  await qv2.approvalState();
  await qv2.approvalFocus();
  await qv2.approvalResize(300);
  await qv2.approvalText('gone', 'detail', 0);
  await qv2.approvalAnswer('gone', { choice: 'deny' });
  await qv2.localSigninList();
  await qv2.localSigninOpen('gone');
  await qv2.localSigninClose('gone');
}

async function workPlaces(qv2: AllCalls, app: PracticeApp) {
  const folder = join(app.computer.home, 'Campaign');
  const file = join(folder, 'plan.txt');
  mkdirSync(folder);
  writeFileSync(file, 'Posters');
  await qv2.workView(omar, campaign);
  await qv2.workRenamed(omar, campaign, 'begun:1');
  await Promise.all([qv2.workChoose(omar, campaign), chooseFolder(app, folder)]);
  await Promise.all([qv2.workFiles(omar, campaign), cancelChooser(app)]);
  await qv2.workChanges(omar, campaign);
  await qv2.workDifference(omar, campaign, file);
  await qv2.workUndo(omar, campaign, file);
  await qv2.workUndoBack(omar, campaign, 'gone');
  await qv2.workCopyOpen(omar, campaign);
  await qv2.workCopyState(omar, campaign);
  await qv2.workCopyBring(omar, campaign, []);
  await qv2.workCopyClose(omar, campaign);
  await qv2.workLeave(omar, campaign);
  await qv2.workCommands();
  await qv2.workCommandStop('gone');
}

async function appItself(qv2: AllCalls) {
  await qv2.localAiSetEnabled(true);
  await qv2.localAiAdd({ name: 'Echo', command: 'cat' });
  await qv2.localAiOverview();
  await qv2.localAiRemove('echo');
  await qv2.localAiStop('gone');
  await qv2.localAiSignIn('echo').catch((failure: Error) => {
    if (!failure.message.includes('cannot be signed in from here')) throw failure; // this program has no sign-in
  });

  await qv2.appInfo();
  await qv2.autostart();
  await qv2.zoom('get');
  await qv2.previewOpen('http://localhost:1/');
  await qv2.previewPlace({ x: 600, y: 80, width: 400, height: 500 });
  await qv2.previewHide();
  await qv2.previewDoc('https://mill.example/prices.csv');
  await qv2.pageThumb('http://localhost:1/');
  await qv2.previewGo('stop');
  await qv2.openAuthed('/credit-usage');
  await qv2.openTeam();
  await qv2.embedShow('team', { x: 300, y: 0, width: 800, height: 600 });
  await qv2.embedPlace({ x: 320, y: 0, width: 780, height: 600 });
  await qv2.embedPlaceOf();
  await qv2.focusPage('window');
  await qv2.leaveVisit('a-visit');
  await qv2.embedBounds();
  await qv2.embedBrowser();
  await qv2.teamFeedOpen('gone');
  await qv2.embedHide();
  await qv2.embedReload();
  await qv2.copyText('Order 1042');
  await qv2.openExternal('https://mill.example/');
  await qv2.openShare('x', 'Try this', 'https://mill.example/');
  await qv2.shareMessage('email', { to: 'lia@cafe.example', subject: 'To sign', body: 'Here it is' });
  await qv2.screenCapture().catch((failure: Error) => {
    if (!failure.message.includes('no screen available')) throw failure; // journeys have no display
  });

  await qv2.diagnostics();
  await qv2.reportError({ message: 'The oven is cold' });
  await qv2.crashList();
  await qv2.crashSend('While baking');
  await qv2.crashClear();
  await qv2.updateStatus();
  await qv2.updateCheck();
  await qv2.updateSetAuto(true);
  await qv2.updateOpenDownload();
  await qv2.whatsNew();
  await qv2.releaseNotes();
  await qv2.ackWhatsNew();

  await qv2.launcherResize(120);
  await qv2.launcherHide();
  await qv2.launcherOpenMain();
  await qv2.startConnect();
  await qv2.cancelConnect();
}
