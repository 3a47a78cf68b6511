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
 * behind it one query value. A query value that is `undefined` is left out with its name.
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
  return path.replace(/([?&])&+/g, '$1').replace(/[?&]$/, '') as Route;
}
