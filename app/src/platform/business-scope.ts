/** The business that a piece of work belongs to. It follows everything the work starts: promises, timers, callbacks. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { loadConfig } from '../settings/settings-record.ts';
import { apiBase } from './address.ts';

/** The platform paths that belong to one business when the team canvas asks for them. */
const SCOPED = /^\/api\/(agents|voice)(\/|$)/;

const scope = new AsyncLocalStorage<string>();

/** Runs `work` for this business; an empty id is the whole account's main one. */
export function withBusiness<Result>(id: string | undefined, work: () => Result): Result {
  return scope.run(id ?? '', work);
}

/** The business that the present work runs for, whichever is open by now. */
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

/** The business that is open now; empty when none was chosen or nobody is signed in. */
export function businessSelection(): string {
  const { owner_id, business_selections } = loadConfig();
  return (owner_id && business_selections?.[selectionKey(owner_id)]) || '';
}

/** Where an owner's open business stands in `business_selections`. */
export function selectionKey(ownerId: string): string {
  return `${apiBase()}:${ownerId}`;
}
