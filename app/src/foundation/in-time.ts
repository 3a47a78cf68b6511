/** Waits at most `ms` for the work's result, then returns undefined. The work itself goes on. */
export function inTime<Result>(ms: number, work: Promise<Result>): Promise<Result | undefined> {
  let timer: NodeJS.Timeout;
  const late = new Promise<undefined>((resolve) => (timer = setTimeout(resolve, ms, undefined).unref()));
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}
