// The owner's control ("the wheel") of an agent's browser. Requests are sent one after another, in the owner's order.
import type { BrowserInputAction } from '../../../../shared/records/agent.ts';

interface AgentBrowser {
  takeover(agentId: string, on: boolean): Promise<unknown>;
  input(agentId: string, action: BrowserInputAction): Promise<unknown>;
}

export type BrowserControl = ReturnType<typeof makeBrowserControl>;

/** Sends the owner's actions to an agent's browser. `afterInput` is called after each, to get a new picture. */
export function makeBrowserControl(browser: AgentBrowser, afterInput: () => void) {
  /** The agent whose browser the owner controls. Empty if there is none. */
  let controlledAgent = '';
  /** Grows when control is released, so that a takeover still in progress is given back at once. */
  let releases = 0;
  let last: Promise<unknown> = Promise.resolve();
  /** The latest action, if it is a scroll that wasn't sent yet. Further scrolls replace it. */
  let waitingScroll: BrowserInputAction | undefined;

  function inTurn(ask: () => Promise<unknown>): Promise<unknown> {
    const asked = last.then(ask);
    last = asked.catch(() => {});
    return asked;
  }

  const giveBackQuietly = (agentId: string) =>
    browser
      .takeover(agentId, false)
      .catch((failure) => console.error('The wheel was not given back', failure));

  return {
    isHeld: () => controlledAgent !== '',

    /** Takes or releases control. If that fails, control stays as it was. */
    async setTakeover(agentId: string, on: boolean) {
      const releasesBefore = releases;
      await inTurn(async () => {
        await browser.takeover(agentId, on);
        if (releasesBefore === releases) controlledAgent = on ? agentId : '';
        else if (on) await giveBackQuietly(agentId);
      });
    },

    /** Releases control at once, whatever the platform answers. Resolves when the platform has answered. */
    async release() {
      const agentId = controlledAgent;
      controlledAgent = '';
      releases++;
      await inTurn(async () => agentId && giveBackQuietly(agentId));
    },

    sendLiveInput(action: BrowserInputAction) {
      const agentId = controlledAgent;
      if (!agentId) return;
      if (action.type === 'scroll' && waitingScroll) return void Object.assign(waitingScroll, action);
      waitingScroll = action.type === 'scroll' ? action : undefined;
      inTurn(() => {
        if (waitingScroll === action) waitingScroll = undefined;
        return browser.input(agentId, action);
      }).then(afterInput, afterInput);
    },
  };
}
