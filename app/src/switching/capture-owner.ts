// The owner of a capture: an account on the platform in one session, with its calls to the platform and its stored
// captures. The same account in another session counts as another owner.
import { join } from 'node:path';
import { dataAddress } from '../foundation/data-address.ts';
import { textOrJson } from '../foundation/outside-values.ts';
import { readAccount } from '../platform/account-cards.ts';
import { apiBase } from '../platform/address.ts';
import type { PlatformError } from '../platform/client.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import type { CaptureStatus } from '../shared/records/capture.ts';
import { shell } from '../shell/index.ts';
import { openCheckpoint } from './checkpoint.ts';
import type { ScreenFiles } from './core/client.ts';
import type { Fields } from './core/host.ts';
import { MOST_IMAGE, recordScreen, restoreVisual } from './visual.ts';

const PLATFORM_MS = 45_000;
const ACCOUNT_MS = 15_000;
const MOST_PICTURE = 12_000_000;

interface Account {
  id: string;
  credential: string;
}

/** Asks the platform which account is signed in. */
export async function signedInAccount(): Promise<Account> {
  const account = await readAccount({ timeoutMs: ACCOUNT_MS }).catch((failure: Partial<PlatformError>) => {
    throw failure.status ? failure : new Error('platform_no_answer', { cause: failure });
  });
  const id = textOrJson(account.id);
  const credential = loadSessionSecret();
  if (!id || !credential) throw new Error('sign_in_required');
  return { id, credential };
}

export type CaptureOwner = Awaited<ReturnType<typeof openOwner>>;

export async function openOwner({ id, credential }: Account) {
  const store = await openCheckpoint(join(shell.app.folder('profile'), 'switching'), `${apiBase()}:${id}`);
  const kept = await store.get(['switching_state', 'summary', 'visual']);
  let summary = (kept['summary'] as CaptureStatus | undefined) ?? null;
  let visual = restoreVisual(kept['visual']);
  let calls = new AbortController();
  const isSignedIn = () => loadSessionSecret() === credential;

  return {
    store,
    /** The capture that was unfinished when the app last ended. */
    unfinished: kept['switching_state'] as { origin: string; current: string } | undefined,
    get summary() {
      return summary;
    },
    get visual() {
      return visual;
    },
    is: (account: Account) => account.id === id && account.credential === credential,
    isSignedIn,
    assertSignedIn() {
      if (!isSignedIn()) throw new Error('sign_in_required');
    },

    /** Calls the platform with the owner's session. Allows only the routes for captures. */
    async callPlatform(address: string, init: RequestInit): Promise<Response> {
      const { origin, pathname } = new URL(address);
      if (origin !== new URL(apiBase()).origin || !pathname.startsWith('/api/switching/'))
        throw new Error('foreign_platform_url');
      const headers = new Headers(init.headers);
      headers.set('cookie', `${SESSION_COOKIE}=${credential}`);
      const ends = [calls.signal, AbortSignal.timeout(PLATFORM_MS), ...(init.signal ? [init.signal] : [])];
      return fetch(address, { ...init, headers, redirect: 'error', signal: AbortSignal.any(ends) });
    },
    /** Ends all calls that are under way and refuses later ones. */
    endCalls: () => calls.abort(),
    isRefused: () => calls.signal.aborted,
    /** Allows calls again. Use it when the platform accepts the session again. */
    allowCalls() {
      if (calls.signal.aborted) calls = new AbortController();
    },

    /** Saves the summary of a capture that has ended. If the disk is full, the summary is only kept in memory. */
    async keepSummary(ended: CaptureStatus) {
      summary = ended;
      await store.set({ summary }).catch(() => {});
    },
    /** Stores a captured screen for “Rebuild an app”. Leaves out its picture if that can't be made small enough. */
    async keepScreen(captureId: string, screen: string, meta: Fields, files: ScreenFiles) {
      const image = await smallPicture(String(files['viewport']));
      visual = recordScreen(visual, captureId, screen, meta, image.length <= MOST_IMAGE ? image : '');
      await store.set({ visual }).catch(() => {});
    },
  };
}

/** A smaller copy of the picture. Empty if it can't be made. */
async function smallPicture(picture: string): Promise<string> {
  if (picture.length >= MOST_PICTURE) return '';
  const bytes = Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64');
  const small = await shell
    .fitPicture(bytes, { maxWidth: 800, maxHeight: 600, jpegQuality: 55 })
    .catch(() => undefined);
  return small ? dataAddress('image/jpeg', small.bytes) : '';
}
