// Reduces a text to the few tags and styles that an agreement may have. Pasted text is cleaned here, and so is the
// whole text before it is sent.
import { escapeHtml } from '../../../../shared/short-text.ts';

const TAGS = new Set(
  'P DIV BR H1 H2 H3 STRONG B EM I U S STRIKE SPAN OL UL LI BLOCKQUOTE SUB SUP'.split(' '),
);
/** Tags that are removed together with their content. */
const REMOVED = new Set('SCRIPT STYLE IMG IFRAME OBJECT SVG VIDEO AUDIO TEMPLATE'.split(' '));
/** The parts of a table. Each becomes a block, so that the texts of neighbouring cells don't run together. */
const TABLE = new Set('TABLE THEAD TBODY TFOOT TR TD TH'.split(' '));

const STYLES: Record<string, string[]> = {
  'font-weight': ['normal', 'bold', 'bolder', '400', '500', '600', '700', '800', '900'],
  'font-style': ['normal', 'italic', 'oblique'],
  'text-decoration': [
    'none',
    'underline',
    'line-through',
    'underline line-through',
    'line-through underline',
  ],
  'text-align': ['left', 'right', 'center', 'justify', 'start', 'end'],
  direction: ['rtl', 'ltr'],
};

function safeStyles(value: string | null | undefined): string {
  return (value ?? '')
    .split(';')
    .flatMap((declaration) => {
      const [property = '', wanted, ...more] = declaration
        .split(':')
        .map((part) => part.trim().toLowerCase());
      const isAllowed = wanted !== undefined && !more.length && Object.hasOwn(STYLES, property);
      return isAllowed && STYLES[property]!.includes(wanted) ? [`${property}:${wanted}`] : [];
    })
    .join(';');
}

export function cleanEditorHtml(value: string | null | undefined): string {
  const { body } = new DOMParser().parseFromString(value ?? '', 'text/html');
  cleanChildren(body);
  return body.innerHTML;
}

const cleanChildren = (parent: Node) => [...parent.childNodes].forEach(clean);

function clean(node: ChildNode) {
  if (node.nodeType === Node.TEXT_NODE) return;
  if (!(node instanceof Element)) return node.remove();
  const name = node.tagName.toUpperCase();
  if (TABLE.has(name)) return cleanChildren(renamed(node, 'div'));
  if (REMOVED.has(name)) return node.remove();
  if (!TAGS.has(name)) {
    const children = [...node.childNodes];
    node.replaceWith(...children);
    return children.forEach(clean);
  }
  const styles = safeStyles(node.getAttribute('style'));
  const dir = node.getAttribute('dir') ?? '';
  for (const attribute of node.getAttributeNames()) node.removeAttribute(attribute);
  if (name === 'STRIKE') return cleanChildren(renamed(node, 's'));
  if (styles) node.setAttribute('style', styles);
  if (['auto', 'rtl', 'ltr'].includes(dir)) node.setAttribute('dir', dir);
  cleanChildren(node);
}

function renamed(node: Element, tag: string): Element {
  const made = node.ownerDocument.createElement(tag);
  made.append(...node.childNodes);
  node.replaceWith(made);
  return made;
}

/** Turns plain text into HTML. An empty line begins a new paragraph. */
export const plainTextToHtml = (text: string | null | undefined) =>
  (text ?? '')
    .split('\n\n')
    .map((part) => `<p>${escapeHtml(part).replaceAll('\n', '<br>')}</p>`)
    .join('');
