// A campaign from its first choice until it has arrived; and all that can happen to it on the way.
import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

const WORKS = { timeout: 60_000 };
const host = '#embed-host';

async function openCampaigns(app: Journey, path = '/audiences/campaigns') {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  return openScreen(app, 'outreach', path);
}
const goTo = (app: Journey, step: string) =>
  app.page.locator('.cmp-steps').getByRole('button', { name: step }).click();
const rowOf = (app: Journey, text: string) => app.page.locator(`${host} tbody tr:visible`, { hasText: text });

/** WhatsApp from both numbers, with a message that both accounts may send. */
async function beginOnWhatsApp(app: Journey, name: string) {
  const box = await openCampaigns(app);
  await press(app, 'New campaign');
  await box.locator('.cmp').getByRole('button', { name: 'WhatsApp' }).click();
  await box.getByLabel('+1 555 0100').check();
  await box.getByLabel('+1 555 0142').check();
  await goTo(app, 'Message');
  await box.getByLabel('Campaign name · only you see it').fill(name);
  await box.getByLabel('Approved message').selectOption({ label: 'weekly news' });
  await box.getByLabel('Personalized value 1').fill('{{first_name}}');
  return box;
}

test('a WhatsApp campaign goes from two numbers to two lists with a tag: counted, tested, confirmed once, delivered', async () => {
  const app = await sharedApp();
  const box = await beginOnWhatsApp(app, 'Fresh on Friday');
  await press(app, 'Send a test');
  await box.getByLabel('Test phone including country code').fill('+15550177');
  await press(app, 'Send to test number');
  await box.getByText('Test delivered on WhatsApp').waitFor(WORKS);

  await goTo(app, 'Audience');
  const counted = box.locator('.cmp-preview [role=status] strong');
  const count = async () => Number((await counted.innerText()).replace(/\D/g, '') || Number.NaN);
  await box.getByLabel(/^Newsletter/).check();
  await expect.poll(count, WORKS).toBeGreaterThan(0);
  const one = await count();
  await box.getByLabel(/^Wholesale/).check();
  await expect.poll(count, WORKS).toBeGreaterThan(one);
  const two = await count();
  await box.locator('.cmp-fields').getByRole('button', { name: 'Edit', exact: true }).last().click();
  await box.getByRole('combobox', { name: 'Include tags' }).fill('wholesale');
  await box.locator('.aud-tags [role=option]:visible').first().click();
  await expect.poll(count, WORKS).toBeLessThan(two);
  const recipients = await count();

  await goTo(app, 'Timing');
  await press(app, 'Send now');
  await goTo(app, 'Review');
  await box.getByRole('button', { name: 'Confirm and send now' }).dblclick();
  await rowOf(app, 'Fresh on Friday').waitFor(WORKS);
  expect(await rowOf(app, 'Fresh on Friday').count()).toBe(1);
  const { composedCampaigns } = await app.platform.area('audience');
  const made = () => composedCampaigns().filter(({ name }) => name === 'Fresh on Friday');
  await expect.poll(made, WORKS).toMatchObject([{ recipients, delivered: recipients }]);
}, 180_000);
