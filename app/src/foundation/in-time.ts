/** Undefined when it takes longer; the work itself goes on. */
export function inTime<Result>(ms: number, work: Promise<Result>): Promise<Result | undefined> {
  let timer: NodeJS.Timeout;
  const late = new Promise<undefined>((resolve) => (timer = setTimeout(resolve, ms, undefined).unref()));
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}
