// The section of the control page that lets an agent ask for an action and shows its result.
import { randomUUID } from 'node:crypto';
import { html, onPress } from '../server/page.ts';
import { Refusal, type Routes } from '../server/routes.ts';
import { actionExamples } from './action-examples.ts';
import type { Server } from '../server/server.ts';
import type { LocalActions } from './local-actions.ts';

const asker = { agent_id: 'agent-maya', agent_name: 'Maya' };
const shownActions = 8;
const shownCharacters = 600;

export function computerControls(
  { address, now }: Pick<Server, 'address' | 'now'>,
  localActions: LocalActions,
) {
  const routes: Routes = {
    'POST /control/queue-action': onPress(({ kind = '', payload = '', seconds, again, nameless }) => {
      const deadline = Number(seconds) > 0 && { expires_at: Math.ceil(now() / 1000 + Number(seconds)) };
      localActions.queueAction(
        { kind, payload: readPayload(payload), ...(!nameless && asker), run_id: randomUUID(), ...deadline },
        { listedUntilSettled: Boolean(again) },
      );
    }),
    'POST /control/withdraw': onPress(({ run = '' }) => localActions.withdraw(run)),
  };

  function section() {
    const examples = Object.entries(actionExamples(address)).map(([kind, payload]) => ({
      kind,
      payload: JSON.stringify(payload, null, 2),
    }));
    const options = examples.map(
      ({ kind, payload }) => html`<option data-example="${payload}">${kind}</option>`,
    );
    return html`
      <h2>Let ${asker.agent_name} ask something of the owner's computer</h2>
      <form method="post" action="/control/queue-action">
        <label>
          Kind
          <select name="kind" onchange="form.payload.value = selectedOptions[0].dataset.example">
            ${options}
          </select>
        </label>
        <label
          >Seconds to answer <input name="seconds" type="number" min="1" max="86400" value="600"
        /></label>
        <label><input name="again" type="checkbox" /> List it until it is settled</label>
        <label><input name="nameless" type="checkbox" /> From no agent, so that the corner shows it</label>
        <textarea name="payload" rows="6" aria-label="Payload">${examples[0]?.payload ?? ''}</textarea>
        <button>Ask</button>
        <a href="/">See the result</a>
      </form>
      ${localActions.askedActions().slice(-shownActions).reverse().map(asked)}
    `;
  }

  return { routes, section };
}

function asked({ action, claimToken, isSettled, report }: ReturnType<LocalActions['askedActions']>[number]) {
  const waits = claimToken ? 'is with the computer' : 'waits for a computer';
  const answer = report && `${report.status}: ${report.error || JSON.stringify(report.result)}`;
  const standing = answer?.slice(0, shownCharacters) ?? (isSettled ? 'nobody waits for it any more' : waits);
  return html`
    <form method="post" action="/control/withdraw">
      <b>${action.kind}</b> <span style="flex: 1; overflow-wrap: anywhere">${standing}</span>
      ${isSettled ? '' : html`<button name="run" value="${action.run_id}">Stop its run</button>`}
    </form>
  `;
}

function readPayload(text: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(text || '{}'));
  } catch {
    throw new Refusal(422, 'The payload has to be JSON');
  }
}
