// The HTML that the design editor can hold. The editor silently drops any other HTML, so an email that contains some is
// edited as text instead.
import { escapeHtml } from '../../../shared/short-text.ts';

const HELD: Record<string, string[]> = {
  ...Object.fromEntries(['P', 'H1', 'H2', 'H3', 'H4', 'H5', 'H6'].map((tag) => [tag, ['dir', 'style']])),
  ...Object.fromEntries(
    ['STRONG', 'B', 'EM', 'I', 'U', 'S', 'UL', 'LI', 'BR', 'HR', 'BLOCKQUOTE', 'CODE', 'PRE'].map((tag) => [
      tag,
      [],
    ]),
  ),
  OL: ['start'],
  A: ['href', 'target', 'rel', 'title'],
  IMG: ['src', 'alt', 'title', 'style', 'width', 'height'],
};

const ALIGNED = /^\s*text-align:\s*(left|center|right|justify|start|end)\s*;?\s*$/i;

export function fitsDesignEditor(html: string): boolean {
  if (/<(html|body|head|style)[\s>]|<!--|<!doctype/i.test(html)) return false;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return [...body.querySelectorAll('*')].every((element) => {
    const attributes = HELD[element.tagName];
    return (
      !!attributes &&
      [...element.attributes].every(
        ({ name, value }) =>
          attributes.includes(name) && (name !== 'style' || element.tagName === 'IMG' || ALIGNED.test(value)),
      )
    );
  });
}

export const imageParagraph = (url: string, description: string) =>
  `<p><img src="${escapeHtml(url)}" alt="${escapeHtml(description)}" style="max-width:100%;height:auto"></p>`;
