// The real app, started so that its parent process can drive its pages with Playwright, "the driver": DevTools messages
// pass over Node's own channel between the two. The app that owners get can't be driven this way.
import { unansweredChannels } from '../../app/src/channels/registry.ts';
import { windowMessages } from '../../app/src/foundation/event-hub.ts';
import { ask } from '../../app/src/local-actions/approval-sheet.ts';
import { startApp } from '../../app/src/launch.ts';
import type { Choice } from '../../app/src/shared/chooser.ts';
import type { ApprovalView } from '../../app/src/shared/records/approval.ts';
import { hostOrigin } from '../../app/src/shell/browser/browser.ts';
import type { Connection, Message } from '../../app/src/shell/browser/pipe.ts';
import { shell } from '../../app/src/shell/index.ts';
import { keyringPackage } from '../../app/src/shell/secrets.ts';
import { chooseInOwnWindow } from '../../app/src/windows/chooser.ts';
import { hurryCaptures } from '../../app/src/windows/capture.ts';
import { toggleLauncher } from '../../app/src/windows/launcher.ts';
import { callDriverBack } from './restarted-app.ts';
import { prepareStartingOver } from './starting-over.ts';

const computersClock = Date.now;
// the driver's messages are numbered from here on, so that no number is also one of the app's own messages
const firstId = 1_000_000_000;

const hurried = { settleQuietMs: 700, settleTimeoutMs: 30_000, delayMs: 50 };
hurryCaptures(JSON.parse(process.env['DRIVEN_CAPTURE'] ?? JSON.stringify(hurried)) as typeof hurried);
const browser = await startApp({
  buildFolder: import.meta.dirname,
  pagesFolder: `${import.meta.dirname}/driven-pages`,
  headless: !process.env['DISPLAY'],
  canvasPage: process.env['DRIVEN_CANVAS_PAGE'],
});
process.once('disconnect', () => process.exit(1)); // the process that drove the app has ended
callDriverBack(shell.app.folder('profile'));
if (browser) await passOn(await browser);

async function passOn(connection: Connection) {
  const { browser, write, onMessage, attach } = connection;
  const startingOver = prepareStartingOver(connection);
  /** The id of the driver's DevTools session. */
  let root = '';
  let attachesViews = false;
  const sessions = new Set<string>();
  const attached = new Set<string>();
  const toParent = (message: Message) => void (process.connected && process.send?.(message));
  let host: Awaited<ReturnType<typeof attach>> | undefined;
  let lastOwnId = 2_000_000_000;

  async function admitDriver() {
    ({ sessionId: root } = await browser.send('Target.attachToBrowserTarget'));
    sessions.add(root);
    toParent({ method: 'ready', params: { unanswered: unansweredChannels() } });
  }

  /** Ends the driver's session, and with it the routes, clocks, scripts and emulations that it has set. */
  async function dismissDriver() {
    attachesViews = false;
    sessions.clear();
    attached.clear();
    await browser.send('Target.detachFromTarget', { sessionId: root });
  }

  async function rest() {
    const isAtRest = await startingOver.rest(dismissDriver);
    toParent({ method: 'at rest', params: { isAtRest } });
  }

  function attachView({ type, targetId }: { type: string; targetId: string }) {
    if (!attachesViews || type !== 'webview' || attached.has(targetId)) return;
    attached.add(targetId);
    const params = { targetId, flatten: true };
    write({ id: ++lastOwnId, sessionId: root, method: 'Target.attachToTarget', params });
  }

  /**
   * Evaluates an expression in the page that fills the main window and contains all its other pages
   * (`shell/host-app/host.js`). The first call has to come while the app has just one window.
   */
  async function runInHost(expression: string): Promise<object | undefined> {
    const { targetInfos } = await browser.send('Target.getTargets');
    host ??= await attach(targetInfos.find(({ url }) => url.startsWith(hostOrigin))!.targetId);
    return (await host.send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
  }

  browser.on('Target.targetInfoChanged', ({ targetInfo }) => attachView(targetInfo));

  onMessage((message) => {
    const { id, sessionId = '', method, params } = message;
    if (!sessions.has(sessionId) || (id && id < firstId) || (id && id >= 2_000_000_000)) return;
    const copy = structuredClone(message);
    if (id) copy.id = id - firstId;
    if (sessionId === root) delete copy.sessionId;
    if (method === 'Target.attachedToTarget') {
      const { sessionId: child, targetInfo } = params as { sessionId: string; targetInfo: { type: string } };
      sessions.add(child);
      if (targetInfo.type === 'webview')
        Object.assign(copy.params ?? {}, { targetInfo: { ...targetInfo, type: 'page' } });
    }
    toParent(copy);
  });

  process.on(
    'message',
    (
      message:
        | Message
        | { card: ApprovalView }
        | { choice: Choice }
        | { inHost: string; question: number }
        | { shortcut: true }
        | { loadKeyring: true }
        | { rest: true }
        | { begin: true }
        | { clockAhead: number }
        | { bareWindow: string }
        | { tell: Parameters<typeof windowMessages.tell> },
    ) => {
      if ('card' in message) return void ask(message.card, { expiresAt: Date.now() + 245_000 });
      if ('choice' in message) {
        return void chooseInOwnWindow(message.choice).then((paths) =>
          toParent({ method: 'chosen', params: paths }),
        );
      }
      if ('inHost' in message) {
        const { inHost, question } = message;
        return void runInHost(inHost)
          .then(
            (value) => ({ value }),
            (failure: unknown) => ({ failure: String(failure) }),
          )
          .then((answer) => toParent({ method: 'inHost', params: { question, ...answer } }));
      }
      if ('loadKeyring' in message)
        return toParent({ method: 'keyring', params: Object.keys(keyringPackage()) });
      if ('rest' in message) return void rest();
      if ('clockAhead' in message) return setClockAhead(message.clockAhead);
      if ('begin' in message) {
        setClockAhead(0);
        return void startingOver.begin().then(admitDriver);
      }
      if ('shortcut' in message) return toggleLauncher();
      if ('bareWindow' in message) return showBareWindow(message.bareWindow);
      if ('tell' in message) return windowMessages.tell(...message.tell);
      if (!message.sessionId && message.method === 'Target.setAutoAttach') {
        // automatic attaching by the browser would include windows that pages open, whose requests would then hang
        attachesViews = true;
        void browser.send('Target.getTargets').then(({ targetInfos }) => {
          targetInfos.forEach(attachView);
          toParent({ id: message.id, result: {} });
        });
        return;
      }
      // the driver makes every page believe that it has the focus; some tests need to know where the focus really is
      if (process.env['DRIVEN_REAL_FOCUS'] && message.method === 'Emulation.setFocusEmulationEnabled')
        return toParent({ id: message.id, sessionId: message.sessionId, result: {} });
      write({ ...message, id: (message.id ?? 0) + firstId, sessionId: message.sessionId ?? root });
    },
  );
  await admitDriver();
}

/** Sets the app's clock ahead, as when somebody sets a computer's clock: timers and `performance` go on as before. */
function setClockAhead(ms: number) {
  Date.now = () => computersClock() + ms;
}

/** An empty window of the launcher's kind and size, which the bench compares the launcher with. */
function showBareWindow(address: string) {
  const window = shell.openWindow({ title: 'Bare', width: 620, height: 96, kind: 'panel', page: 'launcher' });
  window.page.load(address);
  window.centre();
  window.show();
}
