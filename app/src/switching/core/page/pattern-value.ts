// Finds a short text that a field's `pattern` accepts, by adding one letter after the other.
const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_ .@';
/**
 * The letters that are tried in every place but the first. Separators come first, or the text might never get to the
 * separator that the pattern needs.
 */
const ONWARDS = [...'@.-_ 0123456789', ...LETTERS];
const MOST_STEPS = 200;

const PIECE = /\\(?:u\{[^}]*\}|p\{[^}]*\}|.)|\[(?:\\.|[^\]\\])*\]|[^]/y;
const QUANTIFIER = /(?:[*+?]|\{\d+(?:,\d*)?\})?\??/y;

/**
 * For a repeated piece whose last occurrence is unfinished: the quantifier for the complete ones before it, such as
 * "{0,2}" for "{3}".
 */
function timesBefore(quantifier: string): string {
  if (/^(?:[*+]|\{\d+,\})/.test(quantifier)) return '*';
  const [, least, most = least] = /^\{(\d+)(?:,(\d+))?/.exec(quantifier) ?? [];
  return `{0,${Math.max(0, Number(most ?? 1) - 1)}}`;
}

/** A pattern for every text that can still become an accepted one by adding letters. Ignores lookarounds. */
function beginningsOf(source: string): string {
  let at = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const [text = ''] = pattern.exec(source) ?? [];
    at += text.length;
    return text;
  };

  function alternatives(): string {
    const all = [sequence()];
    while (source[at] === '|') {
      at++;
      all.push(sequence());
    }
    return `(?:${all.join('|')})`;
  }

  function sequence(): string {
    const steps: { whole: string; begun: string }[] = [];
    while (at < source.length && !/[|)]/.test(source[at]!)) {
      const from = at;
      if (/[\^$]/.test(source[at]!)) {
        at++;
        continue;
      }
      let begun: string;
      let isLook = false;
      if (source[at] === '(') {
        at++;
        isLook = /^\?(?:[=!]|<[=!])/.test(source.slice(at));
        take(/\?(?:[:=!]|<[=!]|<\w+>)/y);
        begun = alternatives();
        at++;
      } else begun = take(PIECE);
      const piece = source.slice(from, at);
      const often = take(QUANTIFIER);
      if (!isLook)
        steps.push({ whole: piece + often, begun: `(?:${piece})${timesBefore(often)}(?:${begun})?` });
    }
    return steps.reduceRight((rest, { whole, begun }) => `(?:${whole}${rest}|${begun}$)`, '');
  }

  return `^${alternatives()}$`;
}

export function patternValue(pattern: string, marker: string, mostLetters = 64): string | undefined {
  try {
    const accepted = new RegExp(`^(?:${pattern})$`, 'v');
    if (accepted.test(marker)) return marker;
    const beginnings = new RegExp(beginningsOf(pattern), 'v');
    let value = '';
    for (let step = 0; step < MOST_STEPS && value.length < mostLetters; step++) {
      const last = [...LETTERS].find((letter) => accepted.test(value + letter));
      if (last) return value + last;
      const next = ONWARDS.find((letter) => beginnings.test(value + letter));
      if (!next) return undefined;
      value += next;
    }
  } catch {
    // the pattern is invalid, so the browser ignores it too
  }
  return undefined;
}
