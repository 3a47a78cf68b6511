// Starts something expensive, such as a browser, when it is needed, and ends it when it wasn't used for a while.

export interface Started<Thing> {
  thing: Thing;
  /** Resolves when it has ended for any reason. */
  ended: Promise<unknown>;
  end(): Promise<unknown>;
}

export function whileUsed<Thing>(start: () => Promise<Started<Thing>>, idleTime: number) {
  let running: Promise<Started<Thing>> | undefined;
  let ending: Promise<unknown> = Promise.resolve();
  let users = 0;
  let idle: NodeJS.Timeout | undefined;

  function begin() {
    const started = ending.then(start); // waits for the end of the previous one, which may still lock a folder
    const forget = () => void (running === started && (running = undefined));
    started.then(({ ended }) => ended).then(forget, forget);
    return started;
  }

  async function end() {
    const started = running;
    running = undefined;
    if (started) ending = started.then((one) => one.end()).catch(() => {}); // it has failed to start or has ended already
    await ending;
  }

  return {
    end,
    /** Starts it if needed, and keeps it until `work` is done. */
    async use<Result>(work: (thing: Thing) => Promise<Result>): Promise<Result> {
      users++;
      clearTimeout(idle);
      try {
        return await work((await (running ??= begin())).thing);
      } finally {
        if (--users === 0) idle = setTimeout(() => void end(), idleTime).unref();
      }
    },
  };
}
