// Some servers treat a request as if it had another HTTP method, if one of these headers names that method.
const HEADERS = /^x-(?:http-method(?:-override)?|method-override)$/i;

/** The method that one of these headers names, if it is POST, PUT, PATCH or DELETE; else undefined. */
export function methodOverride(headers: Iterable<readonly [string, string]>): string | undefined {
  for (const [name, value] of headers)
    if (HEADERS.test(name) && /^(?:POST|PUT|PATCH|DELETE)$/i.test(value.trim())) return value;
  return undefined;
}
