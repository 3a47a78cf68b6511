// Fills texts that have placeholders, and recovers the values from a filled text.
import { asFilled } from './isolate.ts';

export interface Pattern {
  whole: RegExp;
  names: string[];
  text: string;
}

export const PLACEHOLDER = /\{(\w+)\}/;

/**
 * Fills "{name}" and "{0}" with the value of that name or position, if there is one. `language` determines how amounts,
 * with a "$" before them, are kept from being reordered in right-to-left text.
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

/** A pattern for the filled text, with anything in place of the placeholders. Undefined without placeholders. */
export function compileTextTemplate(english: string, text: string): Pattern | undefined {
  const pieces = english.split(PLACEHOLDER);
  if (pieces.length === 1) return undefined;
  const source = pieces.map((piece, at) =>
    at % 2 ? '([^]+?)' : piece.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'),
  );
  return { whole: new RegExp(`^${source.join('')}$`), names: pieces.filter((_, at) => at % 2), text };
}

/** Fills the pattern's text with the values found in `given`. Undefined if `given` doesn't match. */
export function fillTemplate({ whole, names, text }: Pattern, given: string): string | undefined {
  const found = whole.exec(given);
  return found
    ? fillPlaceholders(text, Object.fromEntries(names.map((name, at) => [name, found[at + 1]])))
    : undefined;
}
