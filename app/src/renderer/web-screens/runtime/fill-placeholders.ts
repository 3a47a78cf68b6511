/** "{name}" and "{0}" get the value of that name or place. One without a value stays as written. */
export function fillPlaceholders(text: string | undefined, values: object): string {
  const given = values as Record<string, unknown>;
  return (text ?? '').replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(given, name) ? String(given[name] ?? '') : placeholder,
  );
}
