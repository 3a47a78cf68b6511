/** An id as one segment of a platform path. "." and ".." would climb out of the route they stand in. */
export function segment(id: string): string {
  const encoded = encodeURIComponent(id);
  if (encoded === '.' || encoded === '..') throw new Error('not an id');
  return encoded;
}

/** A platform path in which nothing that came from outside can change the route or add a query value. */
export type Route = string & { readonly encoded: unique symbol };

/**
 * route`/api/agents/${agent}/messages/search?limit=12&q=${words}`: each value before the "?" becomes one segment, each
 * behind it one query value. A query value that is `undefined` is left out with its name. A fragment never leaves: it
 * tells our own side what a change is about, see `writeOf`.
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
 * The one check of a path that a page names: its part before the query, or nothing when the path could lead elsewhere
 * than it reads. Lists and prefixes are matched on what this answers. An address reads "%2e%2e" as "..", a server may
 * read "%2f" as "/", and both drop or turn blanks, control characters and backslashes.
 */
export function checkedPath(path: string): string | undefined {
  const [bare = ''] = path.split(/[?#]/, 1);
  if (!bare.startsWith('/') || /[\s\0-\x1f\\]/.test(bare)) return undefined;
  const climbs = bare.split(/\/|%2f|%5c/i).some((piece) => /^(\.|%2e){1,2}$/i.test(piece));
  return climbs ? undefined : bare;
}

/** Whether a path is one of a route like "/api/notes/{note}". */
export function isRoute(named: string, path: string): boolean {
  const wanted = named.split('/');
  const given = path.replace(/\?.*/, '').split('/');
  return wanted.length === given.length && wanted.every((part, at) => part === given[at] || part[0] === '{');
}
