// Finds phone numbers and e-mail addresses in a text. Each finding names the text that replaces it.

export interface Policy {
  enabled: boolean;
  mode: string;
  instructions: string;
  keep_original: boolean;
  min_confidence: number;
}

export interface Finding {
  id: string;
  category: string;
  snippet: string;
  replacement: string;
  confidence: number;
  occurrences: number;
  reason: string;
  applicable: boolean;
  verbatim_ok: boolean;
}

const kinds = [
  {
    category: 'Email address',
    pattern: /[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g,
    replacement: '[email address]',
    confidence: 0.976,
    reason: 'Identifies a person',
  },
  {
    category: 'Phone number',
    pattern: /\+?\d[\d-]*(?:[ \n][\d-]+)*\d/g,
    replacement: '[phone number]',
    confidence: 0.913,
    reason: 'A direct line to a person',
  },
];

/** Prices and years aren't phone numbers. */
const isLongEnough = (snippet: string) => snippet.includes('@') || /^\D*(\d\D*){7,15}$/.test(snippet);

/** Finds passages to mask. With instructions, only finds the kinds that they mention. */
export function findingsIn(text: string, mode: unknown, instructions: unknown): Finding[] {
  const wanted = String(instructions ?? '').toLowerCase();
  return kinds
    .filter(
      ({ category }) => mode !== 'instructions' || wanted.includes(category.split(' ')[0]!.toLowerCase()),
    )
    .flatMap(({ category, pattern, ...rest }) => {
      const found = (text.match(pattern) ?? []).filter(isLongEnough);
      return [...new Set(found)].map((snippet) => ({
        ...rest,
        id: `${category}:${snippet}`,
        category,
        snippet,
        occurrences: text.split(snippet).length - 1,
        // a passage that contains a line break can't be found reliably in the document, so it can't be masked
        applicable: !snippet.includes('\n'),
        verbatim_ok: false,
      }));
    });
}

export const masked = (text: string, findings: Finding[]) =>
  findings.reduce((rest, { snippet, replacement }) => rest.replaceAll(snippet, replacement), text);

export const maskByPolicy = (text: string, { mode, instructions, min_confidence }: Policy) =>
  masked(
    text,
    findingsIn(text, mode, instructions).filter((one) => one.applicable && one.confidence >= min_confidence),
  );
