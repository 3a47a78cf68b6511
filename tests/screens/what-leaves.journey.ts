// Compares what the app announces before it sends something with what the practice platform then receives. For
// campaigns and their sequences, `what-leaves.test.ts` beside their form does this.
import { expect, test } from 'vitest';
import { openContracts, SLOW } from '../support/contracts.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';
import { openPanel, press as pressIn } from '../support/work-panels.ts';

const ZONE = 'America/New_York';

interface Leaving {
  /** The text on screen before the last press. */
  said: string;
  /** What the platform received: how many, who, from which account, when, at what price. */
  received: string[];
}

const get = <Answer>(app: Journey, path: string) => app.qv2.screen.api('GET', path) as Promise<Answer>;
const clean = (text: string) => text.replace(/[\u2066-\u2069]/g, '');
const inZone = (at: string, options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat('en-US', { timeZone: ZONE, ...options }).format(
    new Date(`${at.replace(/Z$/, '')}Z`),
  );
/** Delays an answer until the returned function is called. Changes made meanwhile mustn't change what was sent. */
function held({ platform }: Journey, route: string) {
  let letGo = () => {};
  platform.answer(route, { until: new Promise<void>((resolve) => (letGo = resolve)), times: 1 });
  return () => letGo();
}
const sheet = ({ page }: Journey) => page.locator('.sheet-cover dialog');
const question = ({ page }: Journey) => page.locator('dialog[open]').last();

/** The posts with these titles, with the names of their accounts. */
async function postsOf(app: Journey, titles: string[]) {
  const [start, end] = [0, 60].map((days) => new Date(Date.now() + days * 86_400_000).toISOString());
  const { slots } = await get<{
    slots: { id: string; title: string; account_id: string; scheduled_at: string; platform: string }[];
  }>(app, `/api/content/calendar?start=${start}&end=${end}`);
  const { accounts } = await get<{ accounts: { account_id: string; display_name: string }[] }>(
    app,
    '/api/content/accounts',
  );
  return slots
    .filter(({ title, platform }) => titles.includes(title) && platform === 'facebook')
    .map((slot) => ({
      ...slot,
      account: accounts.find(({ account_id }) => account_id === slot.account_id)?.display_name ?? 'nobody',
    }));
}

async function openHub(app: Journey) {
  await app.qv2.screen.api('PATCH', '/api/content/settings', { timezone: ZONE });
  await openScreen(app, 'social');
}

const ways: Record<string, (app: Journey) => Promise<Leaving>> = {
  async workflow(app) {
    const { page, platform } = app;
    await page.setViewportSize({ width: 1900, height: 1000 });
    const box = await openScreen(app, 'outreach', '/audiences/workflows');
    await press(app, 'Send the menu');
    await openTab(app, 'launch');
    await box.getByRole('combobox', { name: 'List', exact: true }).selectOption({ label: 'Newsletter' });
    await page.locator('.journey-panel input[type=checkbox]').first().check();
    await page.locator('.journey-panel').getByRole('button', { name: 'Launch' }).click();
    const said = await question(app).innerText();
    await question(app).getByRole('button', { name: 'Launch' }).click();
    await app.texts('.ns-toast').toContain('Workflow launched');
    const [{ body } = {}] = platform.requests('POST /api/audience/workflows/{journey}/launch') as {
      body: Record<string, unknown>;
    }[];
    const { senders } = await get<{ senders: { phone_number_id: string; display_phone: string }[] }>(
      app,
      '/api/audience/dashboard',
    );
    const { lists } = await get<{ lists: { id: string; name: string }[] }>(app, '/api/audience/lists');
    const runs = (await platform.area('audience')).startedRuns();
    return {
      said,
      received: [
        `People who get it: ${runs.length.toLocaleString('en-US')}.`,
        lists.find(({ id }) => id === body?.list_id)!.name,
        senders.find((one) => one.phone_number_id === body?.sender_phone_number_id)!.display_phone,
      ],
    };
  },

  async post(app) {
    const letGo = held(app, 'GET /api/content/accounts');
    await openHub(app);
    await press(app, 'New post');
    const form = sheet(app);
    await form.getByLabel('Post text').fill('Open on Sunday');
    await form.getByRole('button', { name: 'Facebook' }).click();
    const plan = form.getByRole('button', { name: /^Schedule/ });
    // the accounts haven't loaded, so the owner can't see yet where the post would go
    await expect.poll(() => plan.isDisabled()).toBe(true);
    letGo();
    const account = form.getByRole('button', { name: 'The Corner Café' });
    await account.click();
    await expect.poll(() => account.getAttribute('aria-pressed')).toBe('true');
    const when = form.getByLabel(`When (${ZONE})`);
    const said = [await account.innerText(), await when.inputValue()].join('\n');
    await plan.click();
    await expect.poll(() => form.count(), SLOW).toBe(0);
    const posts = await postsOf(app, ['Open on Sunday']);
    expect(posts).toHaveLength(1);
    const { account: to, scheduled_at: at } = posts[0]!;
    return { said, received: [to, inZone(at, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })] };
  },

  async series(app) {
    await openHub(app);
    await press(app, 'Schedule a series');
    const form = sheet(app);
    const titles = ['How our croissants get their layers', 'Where our flour comes from'];
    const before = (await postsOf(app, titles)).map(({ id }) => id);
    for (const title of titles) await form.getByLabel(title).check();
    await form.getByLabel('Platform').selectOption('facebook');
    const account = form.getByLabel('Account');
    await account.selectOption({ label: 'The Corner Café' });
    const said = [
      await form.locator('[role=status]').innerText(),
      await account.evaluate((box: HTMLSelectElement) => box.selectedOptions[0]!.text),
      await form.getByLabel(`Time (${ZONE})`).inputValue(),
    ].join('\n');
    await form.getByRole('button', { name: 'Schedule 2 posts' }).click();
    await expect.poll(() => form.count(), SLOW).toBe(0);
    const posts = (await postsOf(app, titles)).filter(({ id }) => !before.includes(id));
    const day = { weekday: 'short', day: 'numeric', month: 'short' } as const;
    return {
      said,
      received: [
        `${posts.length} posts`,
        ...posts.map(({ scheduled_at }) => inZone(scheduled_at, day)),
        ...posts.map(({ scheduled_at }) =>
          inZone(scheduled_at, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }),
        ),
        ...posts.map((one) => one.account),
      ],
    };
  },

  async 'calling campaign'(app) {
    const { page } = app;
    await page.setViewportSize({ width: 1440, height: 900 });
    await openScreen(app, 'phone');
    await page.locator('#embed-host').getByRole('button', { name: 'Campaigns', exact: true }).click();
    const dialog = page.getByRole('dialog', { name: 'Voice campaigns' });
    await dialog.locator('.vc-list').getByRole('button', { name: 'Catering feedback' }).click();
    await dialog.getByRole('button', { name: 'Resume', exact: true }).click();
    await dialog.getByLabel('I confirm this statement').check();
    await dialog.getByText(/up to \d/).waitFor(SLOW);
    const said = await dialog.locator('.vc-inset').innerText();
    const route = '/api/voice-campaigns/campaign-feedback';
    const people = async () =>
      (
        await get<{ contacts: { id: string; attempts: number; status: string }[] }>(
          app,
          `${route}/contacts?limit=500`,
        )
      ).contacts;
    const before = new Map((await people()).map(({ id, attempts }) => [id, attempts]));
    await dialog.getByRole('button', { name: 'Confirm and start' }).click();
    const campaign = () =>
      get<{
        status: string;
        config: { caller_numbers: string[]; timezone: string; windows: { start: string; end: string }[] };
      }>(app, route);
    await expect.poll(async () => (await campaign()).status, SLOW).toBe('running');
    const { config } = await campaign();
    const called = (await people()).filter(
      ({ id, attempts, status }) => status === 'pending' || attempts > before.get(id)!,
    );
    return {
      said,
      received: [
        `up to ${called.length}`,
        ...config.caller_numbers,
        config.timezone.replaceAll('_', ' '),
        ...config.windows.map(({ start, end }) => `${start}–${end}`),
      ],
    };
  },

  async contract(app) {
    const { screen, upload, newest } = await openContracts(app);
    await press(app, 'New signing request');
    await upload('catering-agreement.pdf');
    await press(app, 'Detect fields with AI');
    await screen.getByText('Reviewed · accept all fields').waitFor(SLOW);
    await press(app, 'Reviewed · accept all fields');
    await press(app, 'Continue');
    await press(app, 'Send to a specific customer');
    const card = screen.locator('.ct-recipient').first();
    await card.getByLabel('Full name').fill('Noa Bar');
    await card.getByLabel('Email address').fill('noa@bar.example');
    await screen.getByLabel('Additional email copy recipients').fill('books@bar.example');
    await press(app, 'Send signing invitations');
    const said = await question(app).innerText();
    const letGo = held(app, 'POST /api/contracts/workspaces/{wid}/envelopes');
    await press(app, 'Send signing invitations', 'dialog[open]');
    await screen.getByLabel('Days to complete signing').fill('5');
    letGo();
    await screen.locator('.ct-share input').first().waitFor(SLOW);
    const { spec, expires_at, reminder_days } = newest();
    const { recipients, delivery_settings } = spec;
    const days = Math.round((Date.parse(`${expires_at}Z`) - Date.now()) / 86_400_000);
    return {
      said,
      received: [
        ...recipients.flatMap(({ name, email }) => [name, email]),
        ...(delivery_settings?.copy_emails ?? ['nobody']),
        `${days} · ${reminder_days}`,
      ],
    };
  },

  async email(app) {
    const { page, platform } = app;
    await page.setViewportSize({ width: 1440, height: 900 });
    const body = await openPanel(app, 'btn-mailbox');
    await pressIn(body, 'New message');
    const field = (name: string) => page.locator(`.mail-composer [name=${name}]`);
    await field('from').selectOption('agent-ben');
    for (const [name, text] of Object.entries({
      to: 'mill@flour.example',
      subject: 'Rye',
      body: 'Two sacks.',
    }))
      await field(name).fill(text);
    const said = [
      await field('from').evaluate((box: HTMLSelectElement) => box.selectedOptions[0]!.text),
      await field('to').inputValue(),
    ].join('\n');
    await pressIn(body, 'Send');
    await app.text('.mail-pick .mail-flash').toBe('Email sent');
    const [sent] = platform.requests('POST /api/agents/{agent}/mailbox/send');
    const { messages } = await get<{ messages: { agent_email_address: string; subject: string }[] }>(
      app,
      '/api/agents/mailbox?folder=sent',
    );
    return {
      said,
      received: [
        (sent?.body as { to: string }).to,
        messages.find(({ subject }) => subject === 'Rye')!.agent_email_address,
      ],
    };
  },

  async 'paid video'(app) {
    await openScreen(app, 'video');
    const { page, platform } = app;
    await page.getByRole('textbox', { name: 'Prompt' }).fill('A loaf is cut, close-up');
    const create = page.locator('.vd-form button.primary');
    await expect.poll(() => create.isEnabled(), SLOW).toBe(true);
    const said = [await create.innerText(), await page.locator('.vd-quote').innerText()].join('\n');
    const balance = async () =>
      (await get<{ balance_cents: number }>(app, '/api/video-studio/credits')).balance_cents;
    const before = await balance();
    const letGo = held(app, 'GET /api/video-studio/ref-media');
    await create.click();
    await press(app, '1080p');
    letGo();
    await expect.poll(balance, SLOW).toBeLessThan(before);
    const [made] = platform.requests('POST /api/video-studio/generate');
    const { duration, resolution } = made?.body as { duration: number; resolution: string };
    return {
      said,
      received: [`$${((before - (await balance())) / 100).toFixed(2)}`, `${duration}s`, resolution],
    };
  },

  async recording(app) {
    const { page, platform } = app;
    await openScreen(app, 'voice');
    const voice = page.locator('.vo-voice.chosen');
    await voice.waitFor();
    const script = page.getByRole('textbox', { name: /^Script/ });
    await script.fill('Fresh bread today.');
    const price = page.locator('.vo-footer');
    await expect.poll(() => price.innerText()).toMatch(/credits: \d/);
    const said = [await voice.innerText(), await price.innerText(), await script.inputValue()].join('\n');
    const left = async () => (await app.qv2.spendLog('today', false)).balance?.balance ?? 0;
    const before = await left();
    const letGo = held(app, 'POST /api/voice-studio/speech');
    await press(app, 'Create speech');
    await page.locator('.vo-voice:not(.chosen) button').first().click();
    await script.fill('Closed tomorrow.');
    letGo();
    await page.locator('.vo-results audio').waitFor();
    const [sent] = platform.requests('POST /api/voice-studio/speech');
    const { voice_id, text } = sent?.body as { voice_id: string; text: string };
    const { voices } = await get<{ voices: { id: string; name: string }[] }>(app, '/api/voice-studio/voices');
    return {
      said,
      received: [voices.find(({ id }) => id === voice_id)!.name, text, `credits: ${before - (await left())}`],
    };
  },

  async 'run of images'(app) {
    const { page, platform } = app;
    await openScreen(app, 'graphics');
    await app.text('.gr-saved').toContain('Your earlier work is saved');
    await openTab(app, 'bulk');
    const bulk = page.locator('.ck-columns:visible');
    await bulk.getByLabel('Ideas').fill('All our breads');
    await bulk.getByLabel('Number of images').fill('2');
    const prompts = ['Rye', 'Spelt', 'Bagels'].map((angle) => ({ angle, visualPrompt: angle }));
    platform.answer('POST /api/creative-generator/batch-plan', { body: { prompts }, times: 1 });
    const create = bulk.getByRole('button', { name: /^Create images/ });
    const said = await create.innerText();
    await create.click();
    await app.text('.graphics > .ck-told').toContain('Images created');
    return {
      said,
      received: [`(${platform.requests('POST /api/creative-generator/generate-image').length})`],
    };
  },

  async 'video campaign'(app) {
    const { page, platform } = app;
    (await platform.area('video')).makeAdmin(true);
    await openScreen(app, 'video');
    await openTab(app, 'campaign');
    await press(app, 'History');
    await page.getByRole('button', { name: /before the holidays/ }).click();
    // two concepts of this campaign already have videos
    await page.locator('.vd-concept').last().getByRole('button', { name: 'Approve' }).click();
    const said = await page.locator('.vd-review').innerText();
    await page.getByRole('button', { name: /^Generate all/ }).click();
    const made = () => platform.requests('POST /api/video-studio/generate').length;
    await expect.poll(made, SLOW).toBeGreaterThan(0);
    await expect.poll(() => page.locator('.vd-concept video').count(), SLOW).toBe(3);
    return { said, received: [`(${made()} videos)`, `$${(made() * 1.8).toFixed(2)}`] };
  },

  async 'slideshow for Instagram'(app) {
    const { page, platform } = app;
    await openScreen(app, 'graphics');
    await openTab(app, 'slideshow');
    await page.locator('.ss-history summary').click();
    await page.locator('.ss-item').first().getByRole('button', { name: 'Load', exact: true }).click();
    const accounts = page.locator('.ss-chip[aria-pressed]:visible', { hasText: /Bakery|Market stall/ });
    await accounts.first().click();
    await app.qv2.create.call('POST', '/api/connections/zernio/slots/checkout', { quantity: 1 });
    platform.finishErrand('checkout');
    await press(app, 'Connect Instagram via Zernio');
    await expect.poll(() => platform.finishErrand('sign-in', 'instagram', 'Market stall')).toBe(true);
    await accounts.filter({ hasText: 'Market stall' }).click(SLOW);
    const said = (await accounts.and(page.locator('[aria-pressed=true]')).allInnerTexts()).join('\n');
    await press(app, 'Publish to Instagram');
    await app.text('.ss-boxes').toContain('Market stall: ');
    const [post] = platform.requests('POST /api/creative-generator/slideshow-history/{id}/social-publish');
    const { accounts: known } = await get<{ accounts: { account_id: string; display_name: string }[] }>(
      app,
      '/api/connections/zernio/status',
    );
    return {
      said,
      received: (post?.body as { account_ids: string[] }).account_ids.map(
        (id) => known.find(({ account_id }) => account_id === id)!.display_name,
      ),
    };
  },

  async 'phone number'(app) {
    const { page, platform } = app;
    await page.setViewportSize({ width: 1440, height: 1000 });
    const phone = await platform.area('phone');
    phone.setBalance('owner-dana', 3000);
    await openScreen(app, 'phone', '/voice-agents?numbers=1');
    const dialog = page.locator('dialog.vn-numbers');
    const find = dialog.getByRole('button', { name: 'Find numbers' });
    const buy = dialog.getByRole('button', { name: /^Buy / });
    await dialog.getByRole('button', { name: 'Get a number' }).click();
    await dialog.getByLabel('United Kingdom · Local').check();
    const letGo = held(app, 'GET /api/voice-flows/numbers/available');
    await find.click();
    await dialog.getByLabel('United States · Local').check();
    letGo();
    await expect.poll(() => find.isEnabled()).toBe(true);
    // the British numbers that were found disappear, since the form now shows the American price
    await expect.poll(() => buy.count()).toBe(0);
    await find.click();
    const said = await buy.innerText();
    await buy.click();
    await question(app).getByRole('button', { name: 'Buy number' }).click();
    await app.text('dialog.vn-numbers [role=status]').toContain('is yours.');
    const [order] = platform.requests('POST /api/voice-flows/numbers');
    return {
      said,
      received: [
        (order?.body as { phone_number: string }).phone_number,
        `$${((3000 - phone.balanceOf('owner-dana')) / 100).toFixed(2)}`,
      ],
    };
  },
};

test.each(Object.entries(ways))(
  'before a %s is sent, the owner can read everything that the platform then receives',
  async (_, walk) => {
    const { said, received } = await walk(await sharedApp());
    expect(received.length).toBeGreaterThan(0);
    for (const fact of received) expect(clean(said)).toContain(clean(fact));
  },
  180_000,
);
