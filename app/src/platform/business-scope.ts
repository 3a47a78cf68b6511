/** The business that a piece of work belongs to. It follows everything the work starts: promises, timers, callbacks. */
import { AsyncLocalStorage } from 'node:async_hooks';

/** The platform paths that belong to one business when the team canvas asks for them. */
const SCOPED = /^\/api\/(agents|voice)(\/|$)/;

const scope = new AsyncLocalStorage<string>();

/** Runs `work` for this business; with an empty id, for the whole account or this computer. */
export function withBusiness<Result>(id: string | undefined, work: () => Result): Result {
  return scope.run(id ?? '', work);
}

/** The business that the present work runs for. Which one is open is known only to `session/`, and may change meanwhile. */
export const businessOfWork = () => scope.getStore() ?? '';

export function businessHeader(): Record<string, string> {
  const id = businessOfWork();
  return id ? { 'X-Business-Id': id } : {};
}

/** Headers of a request that the team canvas makes and we forward: the page itself can't name a business. */
export function canvasHeaders(
  headers: Record<string, string>,
  pathname: string,
  selected: string,
): Record<string, string> {
  const kept = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'x-business-id');
  if (SCOPED.test(pathname)) kept.push(['X-Business-Id', selected || 'default']);
  return Object.fromEntries(kept);
}
