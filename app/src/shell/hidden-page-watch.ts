// Controls the requests of a hidden page and reports its errors, including those of frames of other sites.
import type { Protocol } from 'devtools-protocol';
import { isWebAddress } from '../shared/web-address.ts';
import { unheard, type Connection, type Session } from './browser/pipe.ts';
import { isReading, socketIn } from './hidden-page-reading.ts';
import { answerByRelay, isReachedDirectly, removeSocketsAndWorkers } from './hidden-page-relay.ts';
import type { HiddenPageOptions, LoadOutcome, PageRequest, PageTrouble } from './types.ts';

const mostTroubles = 1000;

const errorCode = (text: string) => text.replace(/^net::/, '');

export async function watchHiddenPage(
  connection: Connection,
  page: Session,
  mainFrame: string,
  { mayRequest = () => true, relay, film, onTrouble: listener }: HiddenPageOptions,
) {
  /** Maps the ids of running requests to their addresses. */
  const addresses = new Map<string, string>();
  const refused = new Set<string | undefined>();
  const told = new Set<string>();
  let status = 0;
  let mimeType = '';

  /** Reports each problem once, since the browser makes some requests twice. */
  function onTrouble(trouble: PageTrouble) {
    const text = JSON.stringify(trouble);
    if (told.has(text) || told.size >= mostTroubles) return;
    told.add(text);
    listener?.(trouble);
  }

  async function judge(session: Session, paused: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, networkId, frameId, resourceType, request } = paused;
    const address = request.url;
    let kind: PageRequest['kind'] = 'resource';
    if (resourceType === 'Document') kind = frameId === mainFrame ? 'page' : 'frame';
    // the browser itself requests this file for the tab's icon
    const isIcon = resourceType === 'Other' && address.endsWith('/favicon.ico');
    const mayLeave = film !== undefined || isReading(request);
    if (!isIcon && mayLeave && (await isAllowed({ address, kind }))) {
      if (relay && !isReachedDirectly(address)) return answerByRelay(session, paused, relay);
      return session.send('Fetch.continueRequest', { requestId });
    }
    refused.add(networkId);
    if (!isIcon) onTrouble({ kind: 'refused', address });
    // with the reason "Aborted" the browser keeps the present document and shows no error page
    return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  async function isAllowed(request: PageRequest) {
    try {
      return await mayRequest(request);
    } catch (failure) {
      console.error(`${request.address} was not judged:`, failure);
      return false;
    }
  }

  function hearNetwork(session: Session) {
    session.on('Fetch.requestPaused', (paused) => unheard(judge(session, paused)));
    session.on('Network.requestWillBeSent', ({ requestId, request }) =>
      addresses.set(requestId, request.url),
    );
    session.on('Network.loadingFinished', ({ requestId }) => addresses.delete(requestId));
    session.on('Network.responseReceived', ({ requestId, response, type, frameId }) => {
      if (type === 'Document' && frameId === mainFrame) ({ status, mimeType } = response);
      if (response.status < 400) return;
      addresses.delete(requestId);
      onTrouble({ kind: 'status', address: response.url, status: response.status });
    });
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      const address = addresses.get(requestId);
      addresses.delete(requestId);
      const reason = errorCode(errorText);
      if (!address || address.startsWith('file:') || refused.has(requestId) || reason === 'ERR_ABORTED')
        return;
      onTrouble({ kind: 'failed', address, reason });
    });
  }

  function hearConsole(session: Session) {
    const tell = (message: string, source = '', line = -1) =>
      onTrouble({ kind: 'console', message, source, line: line + 1 });
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      if (type !== 'error' && type !== 'assert') return;
      const [at] = stackTrace?.callFrames ?? [];
      tell(
        args.map(({ value, description }) => description ?? String(value)).join(' '),
        at?.url,
        at?.lineNumber,
      );
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url, lineNumber } }) => {
      const [what] = String(exception?.description ?? exception?.value ?? '').split('\n    at ');
      tell(`${text} ${what}`.trim(), url, lineNumber);
    });
    session.on('Log.entryAdded', ({ entry: { level, source, text, url, lineNumber } }) => {
      if (level !== 'error' || source === 'network') return;
      // the browser itself blocks local files, and reports that only by this message on the console
      const [, file] = /^Not allowed to load local resource: (.+)/.exec(text) ?? [];
      const socket = film ? undefined : socketIn(text);
      const address = file ?? socket;
      if (address) onTrouble({ kind: 'refused', address });
      else tell(text, url, lineNumber);
    });
  }

  async function watch(session: Session): Promise<unknown> {
    hearNetwork(session);
    hearConsole(session);
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = connection.session(sessionId);
      if (!child) return;
      const prepared = targetInfo.type === 'iframe' ? watch(child) : Promise.resolve();
      unheard(prepared.finally(() => child.send('Runtime.runIfWaitingForDebugger')));
    });
    return Promise.all([
      session.send('Page.enable'),
      relay &&
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: removeSocketsAndWorkers,
          runImmediately: true,
        }),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Network.enable', { maxTotalBufferSize: 0 }),
      session.send('Network.setCacheDisabled', { cacheDisabled: true }),
      session.send('Network.setBypassServiceWorker', { bypass: true }),
      // this pattern leaves out the files of the browser's PDF viewer
      session.send('Fetch.enable', { patterns: [{ urlPattern: 'http*' }] }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
  }

  page.on('Page.javascriptDialogOpening', () =>
    unheard(page.send('Page.handleJavaScriptDialog', { accept: false })),
  );
  await watch(page);

  return {
    contentType: () => mimeType,
    async load(url: string): Promise<LoadOutcome> {
      // local files and the browser's own pages can't be intercepted
      if (!isWebAddress(url)) return { loaded: false, reason: 'ERR_UNKNOWN_URL_SCHEME' };
      // waits for loading to stop, because the load event never comes if the page tries to navigate and is blocked
      let hasArrived = false;
      const stops = [page.on('Page.frameNavigated', ({ frame }) => (hasArrived ||= frame.id === mainFrame))];
      const stopped = new Promise<void>((resolve) => {
        stops.push(
          page.on(
            'Page.frameStoppedLoading',
            ({ frameId }) => hasArrived && frameId === mainFrame && resolve(),
          ),
        );
      });
      try {
        const { errorText, loaderId } = await page.send('Page.navigate', { url });
        if (errorText) return { loaded: false, reason: errorCode(errorText) };
        if (loaderId) await stopped; // without a loader only the part after "#" has changed
        return { loaded: true, status };
      } finally {
        for (const stop of stops) stop();
      }
    },
  };
}
