/** `soon` runs the work at once, but if it has just run, only after the pause, and once for all calls until then. */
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
