// Texts with placeholders: filling them, and finding out what stands in one that is filled.
import { asFilled } from './isolated.ts';

export interface Pattern {
  whole: RegExp;
  names: string[];
  text: string;
}

export const PLACEHOLDER = /\{(\w+)\}/;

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

/** Matches a whole text in which something stands at each placeholder. Nothing for a text without any. */
export function compileTextTemplate(english: string, text: string): Pattern | undefined {
  const pieces = english.split(PLACEHOLDER);
  if (pieces.length === 1) return undefined;
  const source = pieces.map((piece, at) =>
    at % 2 ? '([^]+?)' : piece.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'),
  );
  return { whole: new RegExp(`^${source.join('')}$`), names: pieces.filter((_, at) => at % 2), text };
}

/** The text with what stands at its placeholders. Nothing when it is another one. */
export function fillTemplate({ whole, names, text }: Pattern, given: string): string | undefined {
  const found = whole.exec(given);
  return found
    ? fillPlaceholders(text, Object.fromEntries(names.map((name, at) => [name, found[at + 1]])))
    : undefined;
}
