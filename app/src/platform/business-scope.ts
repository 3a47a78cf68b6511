/** Remembers for which business a piece of work runs, through all promises, timers and callbacks that it starts. */
import { AsyncLocalStorage } from 'node:async_hooks';

/** Paths for which a request of the team canvas needs a business. */
const SCOPED = /^\/api\/(agents|voice)(\/|$)/;

const scope = new AsyncLocalStorage<string>();

/** Runs `work` for this business; with an empty id, for the whole account or this computer. */
export function withBusiness<Result>(id: string | undefined, work: () => Result): Result {
  return scope.run(id ?? '', work);
}

/** The business of the current work, or "". Not necessarily the open one, which the owner may have changed meanwhile. */
export const businessOfWork = () => scope.getStore() ?? '';

export function businessHeader(): Record<string, string> {
  const id = businessOfWork();
  return id ? { 'X-Business-Id': id } : {};
}

/** Headers for a forwarded request of the team canvas. The page can't choose the business itself. */
export function canvasHeaders(
  headers: Record<string, string>,
  pathname: string,
  selected: string,
): Record<string, string> {
  const kept = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'x-business-id');
  if (SCOPED.test(pathname)) kept.push(['X-Business-Id', selected || 'default']);
  return Object.fromEntries(kept);
}
