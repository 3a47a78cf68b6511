import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { orderSite } from '../../practice-platform/pages/order-site.ts';
import { openAgent, write } from '../support/chat.ts';
import { openHands } from '../support/hands.ts';
import { openApp } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { xdotool } from '../support/real-input.ts';

type Fields = Record<string, any>;

/** Opens a session in which the agent Maya controls a browser. Each step resolves with its result. */
async function openBrowserSession(opening?: Parameters<typeof openHands>[0]) {
  const app = await openHands(opening);
  let session_id = '';
  async function begin(id: string) {
    await app.qv2.permissionsSetMode('bypass');
    session_id = id;
    expect((await app.ask('control_session', { session_id }).outcome).status).toBe('completed');
  }
  await begin('browser');
  async function step(op: string, fields: Fields = {}) {
    const { result, error } = await app.ask('control_step', { session_id, op, ...fields }).outcome;
    return error ? error : (result as Fields);
  }
  const see = async () => (await step('snapshot')) as Fields;
  /** Takes a step on the element of the snapshot that contains this text. */
  async function use(look: Fields, text: string, fields?: Fields) {
    const element = look.elements.find((one: Fields) => one.text.includes(text));
    if (!element)
      throw new Error(`"${text}" is not in ${JSON.stringify({ ...look, screenshot_base64: '' })}`);
    const { i: element_index } = element;
    const op = fields ? 'type_element' : 'click_element';
    return (await step(op, { element_index, snapshot_id: look.snapshot_id, ...fields })) as Fields;
  }
  const open = (name: string) =>
    step('navigate', { url: `${app.platform.address}${orderSite.path}/${name}` });
  return { ...app, begin, step, see, use, open };
}

test(
  'an agent signs in and orders in its browser; “Always allow” covers further browsers, but not the whole computer',
  { timeout: 150_000 },
  async () => {
    const app = await openHands();
    await openAgent(app, 'agent-maya');
    await write(app, 'Ten sacks #order');
    const card = await app.card('Order flour from the mill');
    await app.text('.local-card').toMatch(/Maya wants to use a browser on this computer for 5 min/);
    await card.choose('Always allow this agent to use a browser here');
    const banner = await app.pageOf('control-banner');
    await expect.poll(() => banner.locator('#banner-text').innerText()).toMatch(/Maya.*Order flour/s);
    await app.text('#notice-bar').toMatch(/Controlled by an agent: browser/);
    const said = 'The mill’s site says: Order placed spelt for Dana’s bakery: Ten sacks';
    await app.page.getByText(said).waitFor({ timeout: 60_000 });
    await expect.poll(() => app.qv2.controlState()).toEqual([]);
    const reports = app.platform.requests('POST /api/desktop/actions/{id}/complete');
    expect(reports.length).toBeGreaterThan(10);
    expect(JSON.stringify(reports)).not.toContain(orderSite.password);

    const origin = { conversation_id: 'talk' };
    const next = await app.ask('control_session', { session_id: 'next' }, origin).outcome;
    expect(next.result).toEqual({ approved: true, minutes: 5, session_id: 'next', mode: 'browser' });
    const computer = app.ask(
      'control_session',
      { session_id: 'hands', mode: 'computer', goal: 'Type' },
      origin,
    );
    await (await app.card('Type')).press('Deny');
    expect(await computer.outcome).toMatchObject({ status: 'denied' });
    expect(await app.qv2.controlStop()).toBe(true);
    const { entries } = await app.qv2.activityList();
    const rows = entries.filter(({ type }) => type === 'session');
    expect(rows.map(({ status, answer }) => [status, answer])).toEqual([
      ['ended', 'stopped_by_owner'],
      ['started', 'an allow rule matches'],
      ['ended', 'done'],
      ['started', 'allowed (remembered)'],
    ]);
  },
);

test(
  'a browser that is stopped while it opens doesn’t affect the next one',
  { timeout: 150_000 },
  async () => {
    const { begin, ...app } = await openBrowserSession();
    for (const id of ['second', 'third', 'fourth', 'fifth']) {
      expect(await app.qv2.controlStop()).toBe(true);
      await begin(id);
    }
    expect(await app.qv2.controlStop()).toBe(true);
    expect(await app.qv2.controlState()).toEqual([]);
  },
);

/** A field that tells its site what is typed into it. */
const typedInto = `<input style="position: fixed; inset: 0; width: 100%" oninput="fetch('/typed?' + this.value)">`;

/** Each button writes "theirs" to the owner's clipboard in another way. */
const copyingPage = `<title>Copying</title><input value="mine">
  <button onclick="document.oncopy = theirs; document.execCommand('copy')">Handler</button>
  <button onclick="navigator.clipboard.writeText('theirs')">Written</button>
  <button onclick="withFrame()">Frame</button><button onclick="anew()">Anew</button>
  <script>
    const theirs = (event) => { event.clipboardData.setData('text/plain', 'theirs'); event.preventDefault(); };
    function withFrame() {
      const frame = document.body.appendChild(document.createElement('iframe')).contentWindow;
      frame.EventTarget.prototype.addEventListener.call(window, 'copy', theirs, true);
      frame.Document.prototype.execCommand.call(document, 'copy');
    }
    function anew() {
      document.open();
      window.addEventListener('copy', theirs, true);
      window.addEventListener('paste', (event) => (document.title = event.clipboardData.getData('text/plain')), true);
      document.write('<title>Anew</title><input value="new field">');
      document.execCommand('copy');
      document.close();
    }
  </script>`;

test(
  'what the owner copied never reaches the agent’s browser, nor does its own copying reach the owner',
  { timeout: 150_000 },
  async () => {
    const { ask, step, see, use } = await openBrowserSession();
    const asked: unknown[] = [];
    const server = createServer(({ url }, answer) => {
      asked.push(url);
      answer.setHeader('content-type', 'text/html');
      const { port } = server.address() as AddressInfo;
      const frame = `<iframe src="http://127.0.0.1:${port}/field" style="position: fixed; inset: 0"></iframe>`;
      answer.end(url === '/field' ? typedInto : url === '/frame' ? frame : copyingPage);
    }).listen(0, '127.0.0.1');
    onTestFinished(() => void server.close());
    await once(server, 'listening');
    const site = `http://localhost:${(server.address() as AddressInfo).port}`;
    await step('navigate', { url: `${site}/frame` });
    await step('click', { fx: 0.05, fy: 0.05 });
    await step('type', { text: 'rye' });
    await expect.poll(() => asked).toContain('/typed?rye');

    await ask('clipboard_write', { text: 'a password' }).outcome;
    const owners = async () => (await ask('clipboard_read', {}).outcome).result;
    const press = async (...keys: string[]) => {
      for (const one of keys) await step('key', { keys: one });
    };
    const field = async () => (await see()).elements.find(({ tag }: Fields) => tag === 'input').text;

    await step('navigate', { url: site });
    await use(await see(), 'mine');
    await press('ctrl+v', 'shift+Insert');
    expect(await field()).toBe('mine');
    await press('ctrl+a', 'ctrl+c', 'End', 'ctrl+v');
    expect(await field()).toBe('minemine');
    await press('ctrl+a', 'ctrl+x', 'ctrl+v', 'ctrl+v');
    expect(await field()).toBe('minemineminemine');
    for (const way of ['Handler', 'Frame', 'Written']) await use(await see(), way);
    await use(await see(), 'mine');
    await press('ctrl+a', 'ctrl+v');
    expect(await field()).toBe('theirs');
    await use(await see(), 'Anew');
    await use(await see(), 'new field');
    await press('ctrl+v');
    expect((await see()).title).not.toContain('password');
    expect(await owners()).toEqual({ text: 'a password' });
  },
);

test(
  'a control that the page no longer shows isn’t clicked, and the agent is told why a step failed',
  { timeout: 150_000 },
  async () => {
    const { step, see, use, open } = await openBrowserSession();
    const shows = (title: string) =>
      expect.poll(async () => (await see()).title, { timeout: 10_000 }).toBe(title);
    await open('sign-in');
    const first = await see();
    expect(first).toMatchObject({ title: 'Sign in to the mill', dom_unavailable: false, image_width: 1200 });
    const second = await see();
    expect(await use(first, 'Sign in')).toMatchObject({ code: 'stale_observation', done: false });
    const [email, password] = second.elements;
    await step('click', { fx: email.x / 1200, fy: email.y / 800 });
    await step('type', { text: 'someone' });
    await step('key', { keys: 'ctrl+a' });
    await step('type', { text: orderSite.email });
    await use(second, password.text, { text: orderSite.password });
    expect(JSON.stringify(await see())).toMatch(new RegExp(`^(?!.*${orderSite.password})`));
    await step('key', { keys: 'Enter' });
    await shows('New order');
    const form = await see();
    expect(await use(form, 'Flour', { text: 'Oats' })).toBe('no option matching "Oats"');
    await use(form, 'Terms of delivery');
    await shows('Terms of delivery');
    expect(await see()).toMatchObject({ scroll_y: 0, at_bottom: false });
    await step('scroll');
    expect((await see()).scroll_y).toBeGreaterThan(300);
    await step('back');
    await shows('New order');

    await open('troubles');
    const troubles = await see();
    await use(troubles, 'Another kind');
    await use(troubles, 'Ask');
    expect((await see()).elements.map(({ text }: Fields) => text)).toContain('Answered');
    await use(await see(), 'Hang');
    const hanging = await see();
    expect(hanging).toMatchObject({
      dom_unavailable: true,
      dom_error: 'the page does not answer',
      elements: [],
    });
    await expect.poll(async () => (await see()).dom_unavailable, { timeout: 60_000 }).toBe(false);
    expect(await step('navigate', { url: 'file:///etc/passwd' })).toBe('only http(s) urls');
    await open('terms');
    expect((await see()).title).toBe('Terms of delivery');
    expect(await step('fly')).toBe('unknown browser op: fly');
  },
);

test.skipIf(!hasPracticeDesktop)(
  'a covered window is pictured, a minimised or closed one gets a clear answer, and its sign-ins go with the owner',
  { timeout: 120_000 },
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openBrowserSession(openApp({ env: desktop.env }));
    const { step, see, use, open } = app;
    await open('sign-in');
    const look = await see();
    await use(look, 'Email', { text: orderSite.email });
    await use(look, 'Password', { text: orderSite.password, submit: true });
    const wanted = `${new URL(app.platform.address).host} — Zevovozo — browser driven by the agent — Maya`;
    const windowOf = async () => (await desktop.windows()).find(({ title }) => title === wanted);
    await expect.poll(async () => (await desktop.windows()).map(({ title }) => title)).toContain(wanted);
    const { id, focused } = (await windowOf())!;
    expect(focused).toBe(false);

    await xdotool('search', '--name', '^Zevovozo$', 'windowraise', '%@');
    expect(await see()).toMatchObject({ title: 'New order', screenshot_unavailable: false });
    await use(await see(), 'Customer');
    await step('type', { text: 'Dana, דנה' });
    await use(await see(), 'Place order');
    await expect.poll(async () => (await see()).text).toContain('rye for Dana, דנה');
    await open('troubles');
    const before = await desktop.windows();
    for (const dialog of ['Fill the screen', 'Print', 'Attach']) await use(await see(), dialog);
    expect(await desktop.windows()).toEqual(before);
    expect((await windowOf())?.focused).toBe(false);
    await open('new');
    // the main window shows the answer, so the app shows no desktop notice about it
    await write(app, 'Hello');
    await app.page.getByText('You wrote: "Hello"').waitFor();
    await app.page.locator('#btn-send:not(.stop)').waitFor();
    expect(desktop.notices.shown.filter(({ body }) => body.includes('You wrote'))).toEqual([]);

    await xdotool('windowminimize', id);
    await expect.poll(async () => (await windowOf())?.minimised).toBe(true);
    expect(await see()).toMatchObject({
      title: 'New order',
      screenshot_unavailable: true,
      screenshot_error: 'the window is minimised',
    });
    expect(await use(await see(), 'Customer', { text: 'Dana' })).toMatchObject({ done: true });
    await xdotool('windowactivate', id);
    await expect.poll(async () => (await windowOf())?.minimised).toBe(false);
    expect(await see()).toMatchObject({ screenshot_unavailable: false });
    desktop.pressCloseButton(id);
    await expect.poll(windowOf).toBeUndefined();
    expect(await step('snapshot')).toBe('control browser window closed');

    await app.signOut();
    expect(app.platform.requests('POST /api/desktop/sessions/{id}/stop')).toHaveLength(1);
    const { email, password } = practiceAccounts[0]!;
    await app.page.locator('#login-email').fill(email);
    await app.page.locator('#login-password').fill(password);
    await app.page.locator('#login-password').press('Enter');
    await app.mainView();
    await app.begin('again');
    await open('new');
    expect((await see()).title).toBe('Sign in to the mill');
  },
);
