// Some servers take a request for one of another method, which a header names.
const HEADERS = /^x-(?:http-method(?:-override)?|method-override)$/i;

/** The method that a header puts in place of the real one. */
export function methodOverride(headers: Iterable<readonly [string, string]>): string | undefined {
  for (const [name, value] of headers)
    if (HEADERS.test(name) && /^(?:POST|PUT|PATCH|DELETE)$/i.test(value.trim())) return value;
  return undefined;
}
