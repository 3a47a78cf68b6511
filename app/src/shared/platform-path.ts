/** Encodes an id as one segment of a platform path. Throws for "." and "..", which would lead to another route. */
export function segment(id: string): string {
  const encoded = encodeURIComponent(id);
  if (encoded === '.' || encoded === '..') throw new Error('not an id');
  return encoded;
}

/** A platform path made by `route`, whose values are encoded and so can't change the route or add a query value. */
export type Route = string & { readonly encoded: unique symbol };

/**
 * Makes a platform path: route`/api/agents/${agent}/messages/search?limit=12&q=${words}`. Each value before the "?"
 * becomes one segment, and each value after it one query value. If that is `undefined`, its name is left out too. A
 * fragment ("#…") is never sent. It tells the app which record a request changes, if several records share one path.
 */
export function route(fixed: TemplateStringsArray, ...values: (string | number | undefined)[]): Route {
  let path = '';
  for (const [index, text] of fixed.entries()) {
    path += text;
    if (index === values.length) break;
    const value = values[index];
    if (!path.includes('?')) path += segment(String(value ?? ''));
    else if (value !== undefined) path += encodeURIComponent(value ?? '');
    else path = path.replace(/[^?&]*$/, '');
  }
  return path.replace(/([?&])&+/g, '$1').replace(/[?&#]$/, '') as Route;
}

/**
 * Checks a path that a page has named. Returns the part before the query, or undefined if the path could lead elsewhere
 * than it seems: URLs read "%2e%2e" as "..", servers may read "%2f" as "/", and both change blanks, control characters
 * and backslashes. Compare only the returned path with lists of allowed paths.
 */
export function checkedPath(path: string): string | undefined {
  const [bare = ''] = path.split(/[?#]/, 1);
  if (!bare.startsWith('/') || /[\s\0-\x1f\\]/.test(bare)) return undefined;
  const climbs = bare.split(/\/|%2f|%5c/i).some((piece) => /^(\.|%2e){1,2}$/i.test(piece));
  return climbs ? undefined : bare;
}

/** Whether a path matches a route such as "/api/notes/{note}". */
export function isRoute(named: string, path: string): boolean {
  const wanted = named.split('/');
  const given = path.replace(/\?.*/, '').split('/');
  return wanted.length === given.length && wanted.every((part, at) => part === given[at] || part[0] === '{');
}

/**
 * Whether a path names one of the account's files. Agents, videos and pages may load only these: the request is sent
 * with the owner's session, so any other path could give them the owner's private data.
 */
export const isAccountFile = (path: string) =>
  /^\/api\/(agents\/files|uploads|agent-media)\//.test(checkedPath(path.replaceAll(' ', '%20')) ?? '');
