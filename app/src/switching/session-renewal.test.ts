import { expect, test } from 'vitest';
import type { LoadedCore } from './crawler-core.ts';
import { makeSessionRenewal } from './session-renewal.ts';
import type { SourceWindow } from './source-window.ts';

const portal = 'https://portal.example';

test.each([
  ['still there', `${portal}/home`, true],
  ['at another application by then', 'https://orders.example/', false],
])('an application that signs the owner out is noted if the owner is %s', async (_, next, isNeeded) => {
  const page = { swIsAuthenticationPage: () => 'sign-in?', swLinksCarrySession: () => 'in links?' };
  const view = { address: `${portal}/start`, run: async (script: string) => script.includes('in links?') };
  const beside = {
    on() {},
    load: async () => void (view.address = next),
    run: async () => true,
    endScripts: async () => {},
    remove() {},
  };
  const openBeside = async () => beside;
  const source = {
    mode: 'login',
    hindrance: '',
    origin: portal,
    view,
    currentUrl: () => view.address,
    openBeside,
  };
  const renewal = makeSessionRenewal(
    source as unknown as SourceWindow,
    { page } as unknown as LoadedCore,
    () => {},
  );
  expect(await renewal.isNeeded()).toBe(isNeeded);
  expect(source.hindrance).toBe(isNeeded ? 'source_session_in_address' : '');
});
