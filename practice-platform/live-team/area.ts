// The team canvas, a page that shows a business's agents at work, as the platform's own site serves it. Also the
// sign-in page, a recorded day for the canvas, and a team that works by itself.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { school } from '../businesses/school.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress, page } from '../server/page.ts';
import { asText, Refusal, type Reply, type Routes } from '../server/routes.ts';
import { openTimers } from '../server/timers.ts';
import { dataFile } from './data-file.ts';
import { readyTeams } from './ready-teams.ts';
import { sitePages } from './site-pages.ts';
import { teamAtWork } from './team-at-work.ts';

const types: Record<string, string> = {
  js: 'text/javascript',
  css: 'text/css',
  woff2: 'font/woff2',
  html: 'text/html; charset=utf-8',
};

/** The built page: beside this program, or in the checkout from which the tests run. */
const folder = [import.meta.dirname, join(process.cwd(), '.local', 'build')]
  .map((build) => join(build, 'pages', 'live-team'))
  .find(existsSync);

async function pageFile(name: string): Promise<Reply> {
  const ending = /^[\w-][\w.-]*\.(\w+)$/.exec(name)?.[1] ?? '';
  const type = types[ending];
  if (!folder || !type) throw new Refusal(404, 'No such file');
  const body = await readFile(join(folder, name)).catch(() => {
    throw new Refusal(404, 'No such file');
  });
  return { headers: { 'content-type': type, 'cache-control': 'no-store' }, body };
}

export function open({ accounts, businesses, connections, conversations, server }: Ground) {
  const team = teamAtWork(accounts, businesses, conversations, server.address);

  const signIn = (next: string, note = '') =>
    page(
      'Sign in',
      html`<p>${note}</p>
        <form method="post" action="/login">
          <input type="hidden" name="next" value="${next}" />
          <label>Email <input name="email" value="dana@practice.example" /></label>
          <label>Password <input name="password" type="password" value="practice" /></label>
          <button>Sign in</button>
        </form>`,
    );

  const timers = openTimers();

  const routes: Routes = {
    ...readyTeams(businesses, timers.later),
    ...sitePages(accounts, connections),
    'GET /agents-live': () => pageFile('agents-live.html'),
    'GET /agents-live/{file}': ({ ids }) =>
      ids.file === 'school.json' ? { body: dataFile() } : pageFile(ids.file ?? ''),
    'GET /login': ({ query }) => signIn(query.get('next') ?? '/'),
    'POST /login': ({ body }) => {
      const next = asText(body.next);
      try {
        const { cookie } = accounts.signIn(body.email, body.password);
        const location = /^\/(?!\/)/.test(next) ? next : '/';
        return { status: 303, headers: { 'set-cookie': cookie ?? '', location } };
      } catch {
        return signIn(next, 'Incorrect email or password.');
      }
    },
    'POST /control/team-at-work': onPress(() => team.switchTo(!team.isOn())),
    'POST /control/expire-bearers': onPress(() => accounts.expireBearers()),
  };

  const section = () => html`
    <h2>Live team</h2>
    <p>
      <a href="/agents-live?business=${school.id}">The team canvas</a> ·
      <a href="/agents-live?business=${school.id}&amp;demo=1">Its demo</a> ·
      <a href="/agents-live?fixture=school.json">A recorded day</a>
    </p>
    <form method="post" action="/control/team-at-work">
      ${school.name} ${team.isOn() ? 'finds work by itself.' : 'waits for commands.'}
      <button>${team.isOn() ? 'Let it rest' : 'Let it work'}</button>
    </form>
    <form method="post" action="/control/expire-bearers"><button>Expire the page’s token</button></form>
  `;

  function end() {
    team.switchTo(false);
    timers.stop();
  }
  const controls = { letWork: team.switchTo, expireBearers: accounts.expireBearers };
  return { routes, section, controls, end } satisfies Area;
}
