// Writing a message, in a test screen: `tests/support/messages-screen.tsx`.
import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press, returnToWindow } from '../support/screens.ts';

const WORKS = { timeout: 30_000 };
const BODY = '.record';

async function write(channel: string) {
  const app = await sharedApp();
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  await app.page.evaluate(`
    SCREENS.core.paths = { home: '/test/email', routes: ['/test', '/test/:place'] };
    screens.offer('core', loadMessagesScreen);
  `);
  const box = await openScreen(app, 'core', `/test/${channel}`);
  const record = async () => JSON.parse(await box.locator(BODY).innerText());
  return { app, box, record };
}

const inEditor = ({ page }: Journey) => page.locator('#embed-host .ProseMirror');

test('a mail keeps its picture and its right-to-left paragraph through typing, saving as a design and opening that again', async () => {
  const { app, box, record } = await write('email');
  const { page, platform } = app;
  await box.getByLabel('Subject', { exact: true }).fill('Hello {{first_name}}');
  await inEditor(app).click();
  await page.keyboard.type('שלום');
  await press(app, 'Right to left');
  await box.getByText('Add an image').click();
  await box.getByLabel('Image URL').fill('https://pictures.practice.example/a.png');
  await press(app, 'Insert image');
  await inEditor(app).click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('Bread');
  const written = /<p dir="rtl">שלום<\/p><p><img [^>]*style="max-width: 100%; height: auto;">Bread<\/p>$/;
  await expect.poll(async () => (await record()).body_html).toMatch(written);

  await box.getByText('My email templates').click();
  await box.getByLabel('Save design as').fill('Hello');
  await press(app, 'Save template');
  await box.getByRole('button', { name: 'Update template' }).waitFor();
  const designs = box.getByLabel('Choose a saved design');
  await designs.selectOption({ label: 'Weekly news' });
  await expect.poll(async () => (await record()).subject).toBe('Fresh this week');
  await designs.selectOption({ label: 'Hello' });
  await inEditor(app).locator('[dir=rtl]').waitFor();
  await expect.poll(async () => (await record()).body_html).toMatch(written);
  await expect.poll(async () => (await record()).body_text).toBe('שלום\n\nBread');

  // opening a saved design doesn't change it, and a design made of tables stays HTML until the owner presses "Design"
  await designs.selectOption({ label: 'Price table' });
  const html = box.getByRole('textbox', { name: 'HTML' });
  await expect.poll(() => html.inputValue()).toMatch(/^<table width="600"/);
  await press(app, 'Design');
  await press(app, 'Keep HTML', 'dialog[open]');
  await expect.poll(async () => (await record()).body_html).toBe(await html.inputValue());

  await press(app, 'Send a test to me');
  await box.getByText('Test queued for dana@practice.example').waitFor();
  await press(app, 'Send a test to me');
  await expect.poll(() => platform.requests('POST /api/audience/email/test').length).toBe(2);
  const mails = (await platform.area('audience')).mailsSent();
  expect(mails.filter(({ text }) => text === 'Test: Our prices')).toHaveLength(1);

  await box.getByLabel('Test two versions and automatically select a winner').check();
  const versionB = box.getByRole('region', { name: 'A/B test' });
  await versionB.getByLabel('Subject', { exact: true }).fill('Prices, version B');
  await versionB.getByLabel('Audience percentage for testing').fill('30');
  const { subject, email_options } = await record();
  expect([subject, email_options.experiment.sample_percent]).toEqual(['Our prices', 30]);
  expect(email_options.experiment.variant_b).toMatchObject({ subject: 'Prices, version B' });
});

test('the preview of a hostile mail runs nothing, follows nothing, and asks for a picture only once it may', async () => {
  const { app, box } = await write('email');
  const { page } = app;
  const title = await page.title();
  const asked: string[] = [];
  page.on('request', (request) => void (request.url().includes('evil') && asked.push(request.url())));
  await box.getByText('My email templates').click();
  await box.getByLabel('Choose a saved design').selectOption({ label: 'Forwarded to me' });
  const frame = box.frameLocator('iframe[aria-label="Email preview"]');
  await frame.getByText('Claim your prize').waitFor(WORKS);
  await expect
    .poll(() => frame.locator('script, form, input, svg, iframe, [href], [src], [onclick]').count())
    .toBe(0);
  await expect
    .poll(() =>
      frame
        .locator('p')
        .first()
        .evaluate((p) => getComputedStyle(p).color),
    )
    .toBe('rgb(162, 99, 42)');
  await frame.getByText('Claim your prize').click();
  await expect.poll(async () => [await page.title(), asked]).toEqual([title, []]);
  await press(app, 'Show external images');
  await expect.poll(() => asked).toEqual(['https://evil.practice.example/pixel.png']);

  const designs = box.getByLabel('Choose a saved design');
  await designs.selectOption({ label: 'Weekly news' });
  await frame.getByText('Claim your prize').waitFor({ state: 'hidden' });
  await designs.selectOption({ label: 'Forwarded to me' });
  await frame.getByText('Claim your prize').waitFor(WORKS);
  await box.getByRole('button', { name: 'Show external images' }).waitFor();
  await expect.poll(() => frame.locator('[src]').count()).toBe(0);
});

test('a new WhatsApp message is made again only where that failed, and used once every account has approved it', async () => {
  const { app, box, record } = await write('whatsapp_template');
  const { platform } = app;
  const audience = await platform.area('audience');
  await box.getByLabel('+1 555 0100').check();
  await box.getByLabel('+1 555 0142').check();
  await press(app, 'Write a new message');
  await box.getByLabel('Write your message').fill('Hi {{1}}, *fresh bread* tomorrow!');
  await box.locator('.msg-bubble strong', { hasText: 'fresh bread' }).waitFor();
  await press(app, 'Add button');
  await press(app, 'Submit for WhatsApp approval');
  await box.getByText('Every button needs a label.').waitFor();
  await press(app, 'Remove button');

  audience.failNextSubmission('208811934');
  await press(app, 'Submit for WhatsApp approval');
  const approvals = box.locator('.msg-approvals li');
  await approvals.nth(1).getByText('Submission unconfirmed — please retry').waitFor();
  await press(app, 'Submit for WhatsApp approval');
  await approvals.nth(1).getByText('Awaiting Meta approval').waitFor();
  const created = platform.requests('POST /api/audience/templates/official/create');
  expect(created.map(({ body }) => (body as { phone_number_id: string }).phone_number_id)).toEqual([
    'number-orders',
    'number-catering',
    'number-catering',
  ]);
  const use = box.getByRole('button', { name: 'Use this message' });
  await expect
    .poll(async () => {
      await press(app, 'Check approval status');
      return use.count();
    }, WORKS)
    .toBe(1);
  await use.click();
  await expect.poll(async () => (await record()).message_source).toBe('existing');
  const { template_name, new_message } = await record();
  expect(template_name).toBe(new_message.name);
  await box.getByLabel('Personalized value 1').fill('Noa');
  await box.locator('.msg-bubble', { hasText: 'Hi Noa, fresh bread tomorrow!' }).waitFor();
});

test('a Google account is connected in the browser and sends; a text message has an account, a number and its preview', async () => {
  const { app, box } = await write('email');
  const { platform } = app;
  await box.getByRole('combobox', { name: 'Email sender' }).selectOption({ label: 'My account sender' });
  await press(app, 'Connect Gmail account');
  await box.getByRole('link', { name: 'Continue to Google authorization via Composio' }).click();
  await expect.poll(app.computer.opened).toEqual(['https://consent.practice.example/Google']);
  platform.finishErrand('consent', 'Google');
  await press(app, 'Refresh connections');
  await box.getByLabel('Connected Gmail account').selectOption({ label: 'dana@practice.example' });
  await box.getByLabel('Sender name').fill('Dana');
  await box.getByLabel('Business name').fill('Olive Street Bakery');
  await box.getByLabel('Business address').fill('  ');
  await box.getByLabel('I authorize this account').check();
  const activate = box.getByRole('button', { name: 'Activate marketing sender' });
  await expect.poll(() => activate.isDisabled()).toBe(true);
  await box.getByLabel('Business address').fill('12 Olive Street');
  await activate.click();
  await box.getByText('Ready to send').waitFor();
  // changed sender settings have to be confirmed again
  await press(app, 'Sender settings');
  await box.getByLabel('I authorize this account').check();
  await activate.click();
  await box.getByText('Your Google account is connected').waitFor();

  await openScreen(app, 'core', '/test/sms');
  await box.getByLabel('SMS account').selectOption({ label: 'All stores' });
  await box.getByText('Showing up to 1,000 numbers for this connection.').waitFor();
  await box.getByLabel('SMS account').selectOption({ label: 'Bakery texts' });
  await box.getByLabel('Sender number').selectOption('+15554010001');
  await box.getByLabel('Message', { exact: true }).fill('x'.repeat(1500));
  await box.getByText('1,400 / 1,400').waitFor();
  await app.text('.msg-phone-bar').toBe('+15554010001');
});

test('an own domain becomes a sender once its records are there; another is bought in the browser, at a price that was agreed to', async () => {
  const app = await sharedApp();
  const { platform, computer } = app;
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  const box = await openScreen(app, 'outreach', '/audiences/settings');
  await openTab(app, 'email');
  await box.getByRole('combobox', { name: 'Email sender' }).selectOption({ label: 'My account sender' });
  await box.getByRole('button', { name: /^Business domain/ }).click();
  const setup = box.getByRole('region', { name: 'Business domain' });
  for (const name of ['Business name', 'Physical business address', 'Sender name', 'What will you send?'])
    await setup.getByLabel(name).fill('Olive Street');
  await setup.getByLabel('How did recipients join?').fill('At the counter');
  await setup.getByLabel('Expected monthly volume').fill('2000');
  await setup.getByLabel('Sender email').fill('hello@olive.example');
  await setup.getByLabel('Domain', { exact: true }).fill('olive.example');
  for (const consent of await setup.getByRole('checkbox').all()) await consent.check();

  // the owner signs in at Google while the app tries to save the sending details; only the saving fails
  await setup.getByText('My domain’s email is at Google').click();
  await press(app, 'Sign in with Google');
  await setup.getByText('Waiting for Google…').waitFor(WORKS);
  const slowRefusal = { status: 500, delay: 5000, times: 1 };
  platform.answer('POST /api/apps/{app}/email-provider/onboarding/complete', slowRefusal);
  await press(app, 'Save sending details');
  platform.finishErrand('consent', 'Google');
  await setup.getByText('Your Google account is connected, and sends from now on.').waitFor(WORKS);

  await press(app, 'Edit sending details');
  await press(app, 'Save sending details');
  await box.getByText('_verify.olive.example').waitFor(WORKS);
  await press(app, 'Check connection');
  await box.getByRole('button', { name: 'Check connection' }).waitFor(WORKS);
  await expect.poll(() => box.getByRole('button', { name: 'Activate domain for marketing' }).count()).toBe(0);
  platform.finishErrand('domain-records', 'olive.example');
  await press(app, 'Check connection');
  await box.getByRole('button', { name: 'Activate domain for marketing' }).click(WORKS);
  await box.getByText('Domain connected and ready for marketing').waitFor(WORKS);
  await box.getByText('Ready to send').waitFor(WORKS);

  await box.getByLabel('Maximum emails per recipient in 7 days').fill('');
  await press(app, 'Add topic');
  await box.getByLabel('Topic name').last().fill('New cakes');
  await press(app, 'Save settings');
  await box.getByText('Settings saved').waitFor(WORKS);
  const [saved] = platform.requests('PUT /api/audience/email/policy');
  expect(saved?.body).toMatchObject({ weekly_limit: 0, topics: [{}, {}, { name: 'New cakes' }] });
  await box.getByLabel('Existing contact email').fill(' Noa.Cohen@customers.example ');
  await press(app, 'Send confirmation request');
  await box.getByText(/^Confirmation (accepted|added)/).waitFor(WORKS);

  const domains = await platform.area('domain-purchases');
  await box.getByText('Choose or buy a domain').click();
  await press(app, 'I need a domain — search and buy');
  const order = async () => {
    await box.getByPlaceholder('your-business.example').fill('olive-street.example');
    await press(app, 'Check availability & price');
    await press(app, 'Registration details & checkout');
    for (const name of ['Phone', 'Street', 'Street number', 'City', 'Postal code'])
      await box.getByLabel(name, { exact: true }).fill('12');
  };
  const agree = async () => {
    await box.getByLabel(/^I authorize one-year registration/).check();
    await press(app, 'Continue to secure payment');
  };
  const says = (text: string) => box.getByRole('alert').getByText(text).waitFor(WORKS);
  await order();
  domains.raisePrice();
  await agree();
  await says('The price changed. Review the updated price and consent again.');
  await expect
    .poll(() => box.getByRole('button', { name: 'Continue to secure payment' }).isDisabled())
    .toBe(true);
  domains.sendElsewhere();
  await agree();
  await says(
    'Could not open checkout. We will not retry a purchase automatically. Refresh order status before trying again.',
  );
  const opened = ['https://consent.practice.example/Google'];
  expect(computer.opened()).toEqual(opened);
  await agree();
  opened.push('https://checkout.practice.example/olive-street.example');
  await expect.poll(computer.opened).toEqual(opened);
  await box.getByText('Checkout created; payment not confirmed').waitFor(WORKS);
  platform.finishErrand('checkout', 'olive-street.example');
  await expect
    .poll(async () => {
      await returnToWindow(app);
      return box.getByText('Domain active').count();
    }, WORKS)
    .toBe(1);
}, 180_000);
