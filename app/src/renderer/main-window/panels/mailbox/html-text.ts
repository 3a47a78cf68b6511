// Converts an email's HTML to plain text. The HTML is parsed in a separate document that loads nothing: in the window's
// own document even a detached picture would load, and tell the sender that the email was read.

const UNSEEN = new Set(['style', 'script', 'template', 'title', 'svg', 'iframe', 'noembed', 'noframes']);
const PARAGRAPH = /^(p|h[1-6]|blockquote|pre|ul|ol|dl|table|hr)$/;
const LINE =
  /^(div|li|tr|dt|dd|section|article|header|footer|main|aside|nav|address|center|caption|figure|form)$/;

export function htmlAsText(html: string): string {
  const pieces: string[] = [];
  /** How many line breaks, and whether a space, must be written before the next text. */
  let [breaks, blank] = [0, false];

  function write(words: string) {
    if (pieces.length) pieces.push(breaks ? '\n'.repeat(Math.min(breaks, 2)) : blank ? ' ' : '');
    pieces.push(words);
    [breaks, blank] = [0, false];
  }

  function walk(parent: Node, keepsBlanks: boolean) {
    for (let node = parent.firstChild; node; node = node.nextSibling) {
      if (node.nodeType === Node.ELEMENT_NODE) readElement(node as Element, keepsBlanks);
      else if (node.nodeType === Node.TEXT_NODE) readText(node.nodeValue ?? '', keepsBlanks);
    }
  }

  function readText(text: string, keepsBlanks: boolean) {
    if (keepsBlanks) return write(text);
    const words = text.replace(/\s+/g, ' ');
    blank ||= words.startsWith(' ');
    if (words.trim()) write(words.trim());
    blank ||= words.endsWith(' ');
  }

  function readElement(element: Element, keepsBlanks: boolean) {
    const tag = element.localName;
    if (UNSEEN.has(tag)) return;
    if (tag === 'br') return void breaks++;
    const around = PARAGRAPH.test(tag) ? 2 : Number(LINE.test(tag));
    breaks = Math.max(breaks, around);
    walk(element, keepsBlanks || tag === 'pre');
    breaks = Math.max(breaks, around);
    blank ||= tag === 'td' || tag === 'th';
  }

  walk(new DOMParser().parseFromString(html, 'text/html'), false);
  return pieces.join('').trim();
}
