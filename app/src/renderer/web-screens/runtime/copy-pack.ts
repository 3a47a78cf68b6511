// A pack holds the translations of English texts into one language: {"{count} contacts": "{count} Kontakte"}. `say`
// looks texts up as they are in the code; `makeCopyMatcher` also finds those whose placeholders are filled.
import { compileTextTemplate, fillTemplate, PLACEHOLDER, type Pattern } from '../../words/text-templates.ts';

export type CopyPack = Record<string, string>;

/** Returns a function that translates a text and keeps white space around it. Undefined without a translation. */
export function makeCopyMatcher(pack: CopyPack): (text: string | null | undefined) => string | undefined {
  const weightOf = (english: string) => english.replace(/\{\w+\}/g, '').length;
  const patterns = Object.keys(pack)
    .toSorted((one, other) => weightOf(other) - weightOf(one))
    .flatMap((english) => compileTextTemplate(english, pack[english] ?? '') ?? []);

  return (text) => {
    const given = text?.trim() ?? '';
    if (!text || !/[a-z]/i.test(given)) return undefined;
    const result =
      Object.hasOwn(pack, given) && !PLACEHOLDER.test(given) ? pack[given] : firstFilled(patterns, given);
    return result === undefined || result === given ? undefined : text.replace(given, () => result);
  };
}

function firstFilled(patterns: Pattern[], given: string): string | undefined {
  for (const pattern of patterns) {
    const filled = fillTemplate(pattern, given);
    if (filled !== undefined) return filled;
  }
  return undefined;
}
