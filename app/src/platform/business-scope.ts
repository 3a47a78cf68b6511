/** Remembers for which business a piece of work runs, through all promises, timers and callbacks that it starts. */
import { AsyncLocalStorage } from 'node:async_hooks';

/** Paths for which a request from the live team's page has to name a business. */
const SCOPED = /^\/api\/(agents|voice)(\/|$)/;

const scope = new AsyncLocalStorage<string>();

/** Runs `work` for the business with this id. Without an id, the work is for the whole account or this computer. */
export function withBusiness<Result>(id: string | undefined, work: () => Result): Result {
  return scope.run(id ?? '', work);
}

/** The id of the business for which the current code runs, or "". Another one may be open by now. */
export const businessOfWork = () => scope.getStore() ?? '';

export function businessHeader(): Record<string, string> {
  const id = businessOfWork();
  return id ? { 'X-Business-Id': id } : {};
}

/** Headers for a request of the live team's page. The app sets the business, so that the page can't choose another. */
export function canvasHeaders(
  headers: Record<string, string>,
  pathname: string,
  selected: string,
): Record<string, string> {
  const kept = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'x-business-id');
  if (SCOPED.test(pathname)) kept.push(['X-Business-Id', selected || 'default']);
  return Object.fromEntries(kept);
}
