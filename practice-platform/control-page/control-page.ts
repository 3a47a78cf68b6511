// The control page: what a test can ask of the practice platform, as buttons on a page of its own.
import type { AccountControls } from '../accounts/account-controls.ts';
import type { Ground } from '../ground.ts';
import { computerControls } from '../local-actions/computer-controls.ts';
import { html, onPress, page, type Markup } from '../server/page.ts';
import type { Routes } from '../server/routes.ts';
import { webServersPage } from '../server/server.ts';
import { addManyApprovals } from '../waiting/ready-waiting.ts';

const shownRequests = 30;

export function controlPage(
  { server, accounts, localActions, conversations, conversationStore, connections, errands, waiting }: Ground,
  account: AccountControls,
  sectionsOfAreas: () => Markup[],
): Routes {
  const computer = computerControls(server, localActions);
  return {
    'GET /': () =>
      page(
        'Practice platform',
        html`
          <p>A local stand-in for the hosted platform. Conversations are saved between launches.</p>
          ${signIn()} ${computer.section()} ${runs()} ${errands.section()} ${services()} ${account.section()}
          ${sectionsOfAreas()} ${answers()} ${requests()}
        `,
      ),
    'POST /control/expire-code': onPress(({ code = '' }) => accounts.expireCode(code)),
    'POST /control/expire-session': onPress(() => accounts.expireSession()),
    'POST /control/restore-session': onPress(() => accounts.restoreSession()),
    'POST /control/forget-device': onPress(() => localActions.forgetDevice()),
    ...computer.routes,
    ...account.routes,
    'POST /control/end-run': onPress(({ run = '' }) => conversations.endRun(run)),
    'POST /control/many-services': onPress(connections.addManyServices),
    'POST /control/approvals': onPress(({ count }) =>
      addManyApprovals(conversationStore, waiting, Number(count)),
    ),
    ...errands.routes,
    'POST /control/answer': onPress(({ route = '', status, delay, longer, never, lost, cut, page, once }) => {
      server.answer(route, {
        status: status && !lost ? Number(status) : undefined,
        ...(page && webServersPage),
        delay: Number(delay) || undefined,
        longer: Number(longer) || undefined,
        never: never ? true : undefined,
        lost: lost ? true : undefined,
        cut: cut ? true : undefined,
        times: once ? 1 : undefined,
      });
    }),
    'POST /control/clock': onPress(({ minutes }) => server.setClockAhead(Number(minutes) * 60_000)),
    'POST /control/answer-as-always': onPress(() => server.takeAnswersBack()),
  };

  function signIn() {
    const codes = accounts.waitingCodes().map(
      (code) => html`
        <form method="post" action="/control/expire-code">
          <a href="/connect?code=${code}">${code}</a> waits for the owner
          <button name="code" value="${code}">Let it expire</button>
        </form>
      `,
    );
    return html`
      <h2>Sign-in</h2>
      ${codes}
      <form method="post">
        <button formaction="/control/expire-session">Expire the session</button>
        <button formaction="/control/restore-session">Restore it</button>
        <button formaction="/control/forget-device">Forget the device</button>
      </form>
    `;
  }

  function runs() {
    const active = conversations.activeRuns().map(
      ({ id, title, agentName }) => html`
        <form method="post" action="/control/end-run">
          <bdi>${agentName}</bdi> <bdi>${title}</bdi>
          <button name="run" value="${id}">End</button>
        </form>
      `,
    );
    return html`
      <h2>Agents at work</h2>
      ${active.length ? active : 'None.'}
      <form method="post" action="/control/approvals">
        <label>Approvals to wait for <input name="count" type="number" min="1" value="120" /></label>
        <button>Add</button>
      </form>
    `;
  }

  function services() {
    return html`
      <h2>Outside services</h2>
      <p>A token or an MCP server’s URL that contains “wrong” is refused.</p>
      <form method="post" action="/control/many-services"><button>List 500 services</button></form>
    `;
  }

  function answers() {
    const played = server
      .playedAnswers()
      .map(({ route, ...answer }) => html`<p>${route} ${JSON.stringify(answer)}</p>`);
    return html`
      <h2>Answer differently</h2>
      <form method="post" action="/control/answer">
        <label>Route <input name="route" value="GET /api/auth/me" size="40" required /></label>
        <label>Status <input name="status" type="number" min="200" max="599" value="503" /></label>
        <label>Delay in ms <input name="delay" type="number" min="0" value="0" /></label>
        <label>Times as long lists <input name="longer" type="number" min="1" /></label>
        <label><input name="page" type="checkbox" /> As a web server’s page</label>
        <label><input name="lost" type="checkbox" /> Carry it out, lose the answer</label>
        <label><input name="cut" type="checkbox" /> Break the connection before it is carried out</label>
        <label><input name="never" type="checkbox" /> Never answer</label>
        <label><input name="once" type="checkbox" /> Only once</label>
        <button>Start</button>
      </form>
      ${played}
      <form method="post" action="/control/answer-as-always">
        <button>Reset to normal</button>
      </form>
      <form method="post" action="/control/clock">
        <label
          >The platform’s clock, in minutes ahead of this computer’s
          <input name="minutes" type="number" value="0"
        /></label>
        <button>Set</button>
      </form>
    `;
  }

  function requests() {
    const latest = server.requests().slice(-shownRequests).reverse();
    const rows = latest.map(
      ({ method, path, businessId }) =>
        html`<tr>
          <td>${method}</td>
          <td>${path}</td>
          <td>${businessId ?? ''}</td>
        </tr>`,
    );
    return html`
      <h2>Latest requests</h2>
      <table>
        ${rows}
      </table>
    `;
  }
}
