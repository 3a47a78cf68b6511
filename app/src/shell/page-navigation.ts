// Follows and controls the navigation of a page: its address, allowed addresses, and the results of loads.
import type { Protocol } from 'devtools-protocol';
import { setTimeout as pause } from 'node:timers/promises';
import { withoutFragment } from '../shared/web-address.ts';
import { unheard, type Session } from './browser/pipe.ts';
import type { LoadOutcome, PageEvents, PageGuard } from './types.ts';

type Emit = <Name extends keyof PageEvents>(name: Name, ...values: PageEvents[Name]) => void;

const aborted = 'ERR_ABORTED';
const NOT_BESIDE_OWNER =
  'fullscreen=(), publickey-credentials-get=(), publickey-credentials-create=(), identity-credentials-get=(), digital-credentials-get=()';
const empty = 'about:blank';

/** The address as the browser writes it in a request. */
const asRequested = (address: string) =>
  withoutFragment(URL.canParse(address) ? new URL(address).href : address);

/** Reads the page's history, more than once: a page that has just changed its process doesn't answer. */
async function readHistory(view: Session) {
  for (let attempt = 1; ; attempt++) {
    try {
      return await view.send('Page.getNavigationHistory');
    } catch (failure) {
      if (attempt === 50) throw failure;
      await pause(attempt, undefined, { ref: false });
    }
  }
}

export function makeNavigation(emit: Emit) {
  const now = { address: '', title: '', isLoading: false };
  let guard: PageGuard | undefined;
  let expected = ''; // the address that `load` opens; the guard is only asked about other addresses
  let allowed = '';
  let isBeingEmptied = false; // the empty page may still arrive after the next load has begun
  let status = 0;
  let showsFailure = false;
  let awaited: { hasArrived: boolean; end(outcome: LoadOutcome): void } | undefined;

  function change(next: Partial<typeof now>) {
    Object.assign(now, next);
    emit('changed');
  }

  function endLoad(outcome: LoadOutcome) {
    awaited?.end(outcome);
    awaited = undefined;
  }

  /** Loads an address. `begun` resolves when the new document has replaced the old one, or when that has failed. */
  function load(view: Session, address: string, from?: string) {
    endLoad({ loaded: false, reason: aborted });
    expected = allowed = asRequested(address);
    isBeingEmptied ||= expected === empty;
    const outcome = new Promise<LoadOutcome>((end) => (awaited = { hasArrived: false, end }));
    const own = awaited;
    const begun = view.send('Page.navigate', { url: address, referrer: from }).then(
      ({ errorText, loaderId }) => {
        if (awaited !== own) return;
        if (errorText) endLoad({ loaded: false, reason: errorText.replace(/^net::/, '') });
        else if (!loaderId) endLoad({ loaded: true, status }); // only the part after "#" has changed
      },
      () => {
        if (awaited === own) fail(address, 'ERR_INVALID_URL');
      },
    );
    return { begun, outcome };
  }

  function fail(address: string, reason: string) {
    endLoad({ loaded: false, reason });
    emit('failed', { address, reason });
  }

  function judgeRequests(view: Session, mainFrame: string, besideOwner: boolean) {
    view.on('Fetch.requestPaused', (paused) => {
      const { requestId, frameId, request, responseStatusCode, responseErrorReason, redirectedRequestId } =
        paused;
      if (frameId === mainFrame && (responseStatusCode || responseErrorReason)) {
        status = responseStatusCode ?? 0;
        if (besideOwner && status) return unheard(view.send('Fetch.continueResponse', keptModest(paused)));
      } else if (frameId === mainFrame) {
        const address = request.url + (request.urlFragment ?? '');
        const isRedirect = redirectedRequestId !== undefined;
        if (request.url !== expected && guard && !guard.mayNavigate(address, request.method, isRedirect)) {
          // the browser keeps the present document
          return unheard(view.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }));
        }
        allowed = request.url;
      }
      unheard(view.send('Fetch.continueRequest', { requestId }));
    });
  }

  function followMoves(view: Session, mainFrame: string, moved: () => void) {
    view.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      const before = now.address;
      showsFailure = frame.unreachableUrl !== undefined;
      const isOvertaken = isBeingEmptied && frame.url === empty && expected !== empty;
      isBeingEmptied = false;
      if (awaited && !isOvertaken) awaited.hasArrived = true;
      change({ address: frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''), title: '' });
      emit('loading', now.address);
      // addresses without a network request can't be intercepted, so they are checked afterwards
      const wasJudged =
        !before || showsFailure || isOvertaken || frame.url === expected || frame.url === allowed;
      if (wasJudged || !guard || guard.mayNavigate(now.address, 'GET', false)) moved();
      else load(view, before);
    });
    view.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      change({ address: url });
      moved();
    });
    view.on(
      'Page.frameStartedLoading',
      ({ frameId }) => frameId === mainFrame && change({ isLoading: true }),
    );
    view.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== mainFrame) return;
      change({ isLoading: false });
      // waits for loading to stop, because the load event never comes if the page tries to navigate and is blocked
      if (awaited?.hasArrived && !showsFailure) endLoad({ loaded: true, status });
    });
    view.on('Page.domContentEventFired', () => showsFailure || emit('document-ready'));
    view.on('Page.loadEventFired', () => showsFailure || emit('loaded'));
  }

  async function tellHistory(view: Session) {
    const { currentIndex, entries } = await readHistory(view);
    const current = entries[currentIndex];
    if (!current) return;
    emit('history', { address: current.url, current: current.id, entries: entries.map(({ id }) => id) });
  }

  return {
    now,
    load,
    fail,
    /** The window's page reports that a load in this view has ended early, perhaps only once the next one has begun. */
    noteAbort(address: string, reason: string) {
      // "aborted" isn't a failure: the load was blocked, replaced by another, or a download
      if (reason !== aborted && asRequested(address) === allowed) fail(address, reason);
    },
    end: (reason: string) => endLoad({ loaded: false, reason }),
    setTitle: (title: string) => showsFailure || change({ title }),
    setGuard: (next: PageGuard) => void (guard = next),
    wantsWindow: (address: string) => guard?.wantsWindow(address),
    /** Begins to follow a page. Skips the status and history of the app's own pages, so that they start faster. */
    connect(
      view: Session,
      mainFrame: string,
      { isOwn, besideOwner = false }: { isOwn: boolean; besideOwner?: boolean },
    ) {
      judgeRequests(view, mainFrame, besideOwner);
      followMoves(view, mainFrame, () => isOwn || unheard(tellHistory(view)));
      const stages = isOwn ? (['Request'] as const) : (['Request', 'Response'] as const);
      return view.send('Fetch.enable', {
        patterns: stages.map((requestStage) => ({ resourceType: 'Document' as const, requestStage })),
      });
    },
  };
}

/**
 * Forbids a document and its frames full screen and passkeys. These would take the owner's keyboard focus, and the
 * owner could sign the agent in by accident.
 */
function keptModest({
  requestId,
  responseStatusCode: responseCode,
  responseHeaders = [],
}: Protocol.Fetch.RequestPausedEvent): Protocol.Fetch.ContinueResponseRequest {
  // replaces the site's own policy, which might allow full screen or passkeys
  const policy = 'Permissions-Policy';
  const others = responseHeaders.filter(({ name }) => name.toLowerCase() !== policy.toLowerCase());
  return { requestId, responseCode, responseHeaders: [...others, { name: policy, value: NOT_BESIDE_OWNER }] };
}
