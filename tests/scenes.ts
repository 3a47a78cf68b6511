import type { AppUnderTest } from './support/app.ts';

/** A view of the app for `npm run pictures`. It begins in the practice owner's main view, or signed out. */
export interface Scene {
  name: string;
  signedOut?: boolean;
  prepare(app: AppUnderTest): Promise<unknown>;
}

const mainView = ({ page }: AppUnderTest) => page.locator('#agent-list button').first().waitFor();

async function press(app: AppUnderTest, button: string) {
  await mainView(app);
  await app.page.locator(button).first().click();
}

export const scenes: Scene[] = [
  { name: 'sign-in', signedOut: true, prepare: ({ page }) => page.locator('#auth-card').waitFor() },
  { name: 'main-view', prepare: mainView },
  { name: 'businesses', prepare: (app) => press(app, '#business-switcher button') },
  { name: 'settings', prepare: (app) => press(app, '#btn-settings') },
];
