// Starts something expensive, such as a browser, when it is needed, and ends it when it wasn't used for a while.

export interface Started<Thing> {
  thing: Thing;
  /** Resolves when the thing has ended, for whatever reason. */
  ended: Promise<unknown>;
  end(): Promise<unknown>;
}

export function whileUsed<Thing>(start: () => Promise<Started<Thing>>, idleTime: number) {
  let running: Promise<Started<Thing>> | undefined;
  let ending: Promise<unknown> = Promise.resolve();
  let users = 0;
  let idle: NodeJS.Timeout | undefined;

  function begin() {
    const started = ending.then(start); // the previous one must have ended: a browser locks its folder until then
    const forget = () => void (running === started && (running = undefined));
    started.then(({ ended }) => ended).then(forget, forget);
    return started;
  }

  async function end() {
    const started = running;
    running = undefined;
    // ignores errors: the start may have failed, or the thing may have ended already
    if (started) ending = started.then((one) => one.end()).catch(() => {});
    await ending;
  }

  return {
    end,
    /** Runs `work` with the thing. The thing is started if needed, and kept until `work` is done. */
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
