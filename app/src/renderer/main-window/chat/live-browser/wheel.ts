// The owner's hand on an agent's browser. Whatever is asked of the platform goes one after another, in the owner's order.
import type { BrowserInputAction } from '../../../../shared/records/agent.ts';

export interface AgentBrowser {
  takeover(agentId: string, on: boolean): Promise<unknown>;
  input(agentId: string, action: BrowserInputAction): Promise<unknown>;
}

export type Wheel = ReturnType<typeof makeWheel>;

/** `afterInput` is told when an action is through, or has failed: the next picture shows which. */
export function makeWheel(browser: AgentBrowser, afterInput: () => void) {
  /** The agent whose browser the owner drives. */
  let driven = '';
  /** Grows when the wheel is let go, so that a taking still under way is given back at once. */
  let grip = 0;
  let last: Promise<unknown> = Promise.resolve();
  /** The newest action, while it is a scroll that hasn't left yet. */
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
    isHeld: () => driven !== '',

    /** When it fails, the wheel stays as it was. */
    async setTakeover(agentId: string, on: boolean) {
      const own = grip;
      await inTurn(async () => {
        await browser.takeover(agentId, on);
        if (own === grip) driven = on ? agentId : '';
        else if (on) await giveBackQuietly(agentId);
      });
    },

    /** The wheel is no longer held, whatever the platform answers. Resolves once it has. */
    async letGo() {
      const agentId = driven;
      driven = '';
      grip++;
      await inTurn(async () => agentId && giveBackQuietly(agentId));
    },

    sendLiveInput(action: BrowserInputAction) {
      const agentId = driven;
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
