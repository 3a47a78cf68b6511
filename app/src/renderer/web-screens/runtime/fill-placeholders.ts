import { asFilled } from '../../words/isolated.ts';

/**
 * "{name}" and "{0}" get the value of that name or place. One without a value stays as written. In a `language`, an
 * amount keeps its order among its letters; a dollar sign belongs to its amount.
 */
export function fillPlaceholders(text: string | undefined, values: object, language = 'en'): string {
  const given = values as Record<string, unknown>;
  return (text ?? '').replace(
    /(\$?)\{(\w+)\}/g,
    (placeholder: string, sign: string, name: string, at: number, all: string) =>
      Object.hasOwn(given, name)
        ? asFilled(`${sign}${String(given[name] ?? '')}`, language, all.slice(at + placeholder.length))
        : placeholder,
  );
}
