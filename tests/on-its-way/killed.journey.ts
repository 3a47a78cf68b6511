// Kills the app before it learns that a message has reached the platform. The platform recognises the message when it's
// sent again.
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { openApp, type Journey } from '../support/journey.ts';
import { startPracticeDesktop } from '../support/owners-desktop.ts';
import { openScreen, press } from '../support/screens.ts';

const WORDS = 'We keep it for you until Friday';

interface Place {
  route: string;
  /** The field by which the platform recognises a message that is sent again. */
  id: string;
  /** Resolves with the text box. */
  open(app: Journey): Promise<Locator>;
  send(app: Journey): Promise<unknown>;
  /** Sends the message again after the next start. */
  sendAgain(app: Journey): Promise<unknown>;
  /** Selector of the message once it has arrived. */
  shown: string;
}

const places: Record<string, Place> = {
  'a reply to a customer': {
    route: 'POST /api/audience/whatsapp/conversation-reply',
    id: 'request_id',
    async open(app) {
      await app.page.setViewportSize({ width: 1900, height: 1000 });
      const box = await openScreen(app, 'outreach', '/audiences/conversations?conversation=conversation-2');
      return box.getByLabel('Message to contact');
    },
    send: (app) => press(app, 'Send'),
    async sendAgain(app) {
      await expect.poll(() => app.page.getByLabel('Message to contact').inputValue()).toBe(WORDS);
      await press(app, 'Send');
    },
    shown: '.aud-thread li.own',
  },
  'a message in the build room': {
    route: 'POST /api/tandrel/messages',
    id: 'client_request_id',
    async open(app) {
      await openScreen(app, 'workroom');
      const box = app.page.locator('.wr-composer textarea');
      await app.page.locator('.wr-discovery, .wr-message').first().waitFor();
      return box;
    },
    send: (app) => app.page.locator('.wr-composer textarea').press('Enter'),
    sendAgain: (app) => press(app, 'Try again', '.wr-message.failed'),
    shown: '.wr-message.own',
  },
};

test.each(Object.entries(places))(
  '%s arrives once, although the app was killed before the answer',
  async (_, place) => {
    const desktop = await startPracticeDesktop();
    const first = await openApp({ env: desktop.env });
    await first.mainView();
    const { platform, computer } = first;
    const sent = () => platform.requests(place.route).map(({ body }) => Object(body)[place.id]);

    const box = await place.open(first);
    await box.fill(WORDS);
    platform.answer(place.route, { lost: true, times: 1 });
    await place.send(first);
    await expect.poll(sent).toHaveLength(1);
    await pause(6000); // the browser writes its storage with a delay
    await first.kill();

    const again = await openApp({ env: desktop.env, platform, computer });
    await again.mainView();
    await place.open(again);
    await place.sendAgain(again);
    await expect.poll(sent).toHaveLength(2);
    expect(new Set(sent()).size).toBe(1);
    await expect.poll(() => again.page.locator(place.shown, { hasText: WORDS }).count()).toBe(1);
  },
  150_000,
);
