// Something costly that is started when it is first wanted and ended when nobody has used it for a while.

export interface Started<Thing> {
  thing: Thing;
  /** Resolves when it is gone, for whatever reason. */
  ended: Promise<unknown>;
  end(): Promise<unknown>;
}

export function whileUsed<Thing>(start: () => Promise<Started<Thing>>, idleTime: number) {
  let running: Promise<Started<Thing>> | undefined;
  let ending: Promise<unknown> = Promise.resolve();
  let users = 0;
  let idle: NodeJS.Timeout | undefined;

  function begin() {
    const started = ending.then(start); // the one before may still hold what this one needs
    const forget = () => void (running === started && (running = undefined));
    started.then(({ ended }) => ended).then(forget, forget);
    return started;
  }

  async function end() {
    const started = running;
    running = undefined;
    if (started) ending = started.then((one) => one.end()).catch(() => {}); // it never started, or is gone already
    await ending;
  }

  return {
    end,
    /** It stays at least until `work` is done. */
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
