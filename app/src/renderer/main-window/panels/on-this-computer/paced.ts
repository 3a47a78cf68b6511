/**
 * Limits how often `work` runs. `soon` runs it at once, unless it has run less than `pauseMs` ago. In that case it runs
 * once after the pause, however often `soon` was called meanwhile.
 */
export function paced(work: () => unknown, pauseMs: number) {
  let pause: ReturnType<typeof setTimeout> | undefined;
  let isWanted = false;
  let isStopped = false;

  function soon() {
    isWanted = pause !== undefined;
    if (isWanted || isStopped) return;
    pause = setTimeout(() => {
      pause = undefined;
      if (isWanted) soon();
    }, pauseMs);
    void work();
  }

  function stop() {
    isStopped = true;
    clearTimeout(pause);
  }
  return { soon, stop };
}
