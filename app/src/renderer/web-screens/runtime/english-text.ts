// Translates English sentences from the platform into the screen's language. Never pass text that a person wrote.
import { inOneLine } from '../../../shared/short-text.ts';
import type { Words } from '../../words/lookup.ts';
import { compileTextTemplate, fillTemplate } from '../../words/text-templates.ts';
import type { CopyPack } from './copy-pack.ts';
import { hebrewByRule } from './hebrew-text-rules.ts';
import type { LocaleTables } from './keyed-words.ts';

interface TextIndex {
  exact: Map<string, string>;
  templates: NonNullable<ReturnType<typeof compileTextTemplate>>[];
}

/**
 * Matches the keys of texts that the app shows but the platform never sends. The platform's sentences are never looked
 * up among them.
 */
const ONLY_BY_KEY =
  /^(agentDeliveryReview|bizflow|claudePage|connectionManager|connectionsPage|connectorsCard|globalSecretsPage|mcp|meetings|phone|secretsCard|workspace)\./;

/** For each language, the English texts with their translations. */
export function buildEnglishTextIndex({ en = {}, ...others }: LocaleTables): Map<string, TextIndex> {
  return new Map(Object.entries(others).map(([language, words]) => [language, indexOf(en, words)]));
}

function indexOf(english: Words, words: Words): TextIndex {
  const index: TextIndex = { exact: new Map(), templates: [] };
  for (const [key, source] of Object.entries(english)) {
    const [text, from] = [words[key] ?? '', inOneLine(source)];
    if (!from || !inOneLine(text) || from === inOneLine(text) || ONLY_BY_KEY.test(key)) continue;
    const template =
      key.startsWith('studio.status.') && from.includes('{') ? compileTextTemplate(from, text) : undefined;
    if (template) index.templates.push(template);
    else index.exact.set(from, text);
  }
  return index;
}

/** Returns a function that translates a text, or returns '' if it can't. `hebrew` holds the screens' Hebrew texts. */
export function englishTextTranslator(index: Map<string, TextIndex>, hebrew: CopyPack) {
  return function translateEnglishText(text: string, language: string): string {
    const known = index.get(language);
    if (!text || language === 'en' || (!known && language !== 'he')) return '';
    const given = inOneLine(text);
    if (!given) return '';
    const lookup = (part: string) =>
      known?.exact.get(part) ||
      (language === 'he' && Object.hasOwn(hebrew, part) ? (hebrew[part] ?? '') : '');
    const found =
      lookup(given) ||
      peelAndTranslate(given, lookup) ||
      (language === 'he' ? hebrewByRule(given, lookup) : '') ||
      known?.templates.map((template) => fillTemplate(template, given)).find(Boolean);
    if (!found) return '';
    const [before, after] = [/^\s*/.exec(text)?.[0] ?? '', /\s*$/.exec(text)?.[0] ?? ''];
    return before + found + after;
  };
}

const SYMBOLS = '[^A-Za-z0-9\\u0590-\\u05ff]+';
/** Symbols that may stand before or after a known text, each with a function that puts the text back between them. */
const peels: [RegExp, (kept: string, text: string) => string][] = [
  [new RegExp(`^(?<kept>${SYMBOLS})(?<text>[^]+)$`), (kept, text) => kept + text],
  [/^(?<text>[^]+?)(?<kept>\s*[(:\-–—|.…]\s*)$/, (kept, text) => text + kept],
  [new RegExp(`^(?<text>[^]+?)\\s+(?<kept>${SYMBOLS})$`), (kept, text) => `${text} ${kept}`],
];

function peelAndTranslate(given: string, lookup: (text: string) => string, depth = 0): string {
  if (depth > 2) return '';
  for (const [shape, join] of peels) {
    const { kept = '', text = '' } = shape.exec(given)?.groups ?? {};
    const inner = text && (lookup(text) || peelAndTranslate(text, lookup, depth + 1));
    if (inner) return join(kept, inner);
  }
  return '';
}
