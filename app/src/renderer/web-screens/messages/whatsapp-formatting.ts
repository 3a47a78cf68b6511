// WhatsApp's text formatting, and the addresses that a preview may load.

interface Run {
  text: string;
  look?: 'strong' | 'em' | 's';
}

const looks: Record<string, Run['look']> = { '*': 'strong', _: 'em', '~': 's' };

/** Formats `*bold*`, `_italic_` and `~struck~` text. Marks don't nest, and none crosses a line. */
export function renderWhatsAppFormatting(text: string): Run[] {
  const runs: Run[] = [];
  let done = 0;
  for (const found of text.matchAll(/([*_~])((?:(?!\1)[^\n\r])+)\1/g)) {
    if (found.index > done) runs.push({ text: text.slice(done, found.index) });
    runs.push({ text: found[2]!, look: looks[found[1]!] });
    done = found.index + found[0].length;
  }
  if (done < text.length) runs.push({ text: text.slice(done) });
  return runs;
}

/** Puts the first value in place of {{1}}, and so on. A placeholder without a value stays as written. */
export const fillMarks = (text: string, params: string[]) =>
  text.replace(/\{\{(\d+)\}\}/g, (mark, number: string) => params[Number(number) - 1] || mark);

/** Accepts a web address or a path of the platform. Anything else gives an empty text. */
export function safePreviewUrl(text: string): string {
  const url = text.trim();
  return /^(https?:\/\/|\/(?![/\\]))/i.test(url) && !/[\u0000-\u0020\\]/.test(url) ? url : '';
}
