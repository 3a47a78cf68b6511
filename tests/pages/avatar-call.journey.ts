import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { withMicrophone } from '../support/composer.ts';
import { openApp } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { pageAt, pagesAt } from './linked-pages.ts';

const granted = ['camera: granted', 'microphone: granted'];
const refused = ['camera: NotAllowedError', 'microphone: NotAllowedError'];
const devicesIn = (where: Page) => expect.poll(() => where.locator('p').allInnerTexts());

test('the avatar page gets camera and microphone in its call window; nothing else does, and nowhere else', async () => {
  const platform = await startPracticePlatform();
  onTestFinished(platform.stop);
  const computer = makePracticeComputer();
  onTestFinished(computer.remove);
  const secure = await platform.speakHttps();
  const certificate = join(computer.home, 'practice.pem');
  writeFileSync(certificate, secure.cert);
  const app = await openApp({
    platform,
    computer,
    env: {
      ...withMicrophone(computer, `--ignore-certificate-errors-spki-list=${secure.keyDigest}`),
      NODE_EXTRA_CA_CERTS: certificate,
      QV_DESKTOP_PLATFORM: secure.address,
    },
  });
  const { qv2 } = app;
  await app.mainView();
  const address = `${secure.address}/avatar/maya`;

  await expect(qv2.create.avatarLive('/credit-usage')).rejects.toThrow('not an avatar page [qv:403:]');
  expect(await qv2.create.avatarLive('/avatar/maya?from=app#call')).toBe(true);
  const call = await pageAt(app, address);
  await devicesIn(call).toEqual(granted);
  await expect.poll(() => call.frameLocator('iframe').locator('p').allInnerTexts()).toEqual(refused);
  expect(platform.requests('GET /avatar/maya')).toMatchObject([{ cookie: false }]);
  expect(await call.evaluate('Notification.requestPermission()')).toBe('denied');

  for (const link of ['Another page', 'The mill']) await call.getByText(link).click({ noWaitAfter: true });
  await expect.poll(computer.opened).toEqual(['https://mill.example/']);
  expect(call.url()).toBe(address);

  // the same page, opened in another window while the call goes on, gets no microphone or camera
  await qv2.openAuthed('/avatar/maya?beside');
  const viewer = await pageAt(app, `${address}?beside`);
  await devicesIn(viewer).toEqual(refused);

  platform.answer('GET /avatar/away', { status: 302, headers: { location: '/practice/pages/devices' } });
  await expect(qv2.create.avatarLive('/avatar/away')).rejects.toThrow('ERR_ABORTED');
  expect(platform.requests('GET /practice/pages/devices').filter(({ second }) => !second)).toEqual([]);

  await app.signOut();
  await expect.poll(() => pagesAt(app, address)).toEqual([]);
  await qv2.previewOpen(address);
  await devicesIn(await pageAt(app, address)).toEqual(refused);
});
