/** Returns `soon`, which runs the work at once. Calls in the pause after that run the work once, after the pause. */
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
