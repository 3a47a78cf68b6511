// Collects the page's accessibility tree, which is what a screen reader would find.
import { READOUT } from './shared/deep.ts';
import { childrenOf } from './shared/plain.ts';
import { rendered, short } from './shared/text.ts';

const ROLES: Record<string, string> = {
  a: 'link',
  button: 'button',
  input: 'textbox',
  select: 'combobox',
  textarea: 'textbox',
  img: 'img',
  nav: 'navigation',
  main: 'main',
  header: 'banner',
  footer: 'contentinfo',
  aside: 'complementary',
  table: 'table',
  th: 'columnheader',
  td: 'cell',
  tr: 'row',
  ul: 'list',
  ol: 'list',
  li: 'listitem',
  h1: 'heading',
  h2: 'heading',
  h3: 'heading',
  h4: 'heading',
  form: 'form',
  dialog: 'dialog',
};

function nameOf(element: Element): string {
  const field = element instanceof HTMLInputElement ? element : undefined;
  const said = ['aria-label', 'alt', 'title'].map((name) => element.getAttribute(name)).find(Boolean);
  return short(said || (field ? field.getAttribute('placeholder') || field.name : rendered(element)), 80);
}

function stateOf(element: Element): string[] {
  const [expanded, checked] = ['aria-expanded', 'aria-checked'].map((name) => element.getAttribute(name));
  return [
    ...(expanded ? [`expanded=${expanded}`] : []),
    ...(element.getAttribute('aria-selected') === 'true' ? ['selected'] : []),
    ...(checked ? [`checked=${checked}`] : []),
    ...((element as HTMLInputElement).disabled === true ? ['disabled'] : []),
  ];
}

export function swA11yTree({ maxNodes = 3000 }: { maxNodes?: number } = {}) {
  const most = maxNodes || 3000;
  const nodes: { d: number; role: string; name: string; tag: string; state: string[] }[] = [];
  function walk(parent: Element, depth: number) {
    if (depth > 40) return;
    for (const child of [...(parent.shadowRoot?.children ?? []), ...childrenOf(parent)]) {
      if (nodes.length >= most) return;
      const tag = child.tagName.toLowerCase();
      if (tag === READOUT) continue;
      const { display, visibility } = getComputedStyle(child);
      if (display === 'none' || visibility === 'hidden') continue;
      const role = child.getAttribute('role') || ROLES[tag];
      if (role) nodes.push({ d: depth, role, name: nameOf(child), tag, state: stateOf(child) });
      walk(child, depth + 1);
    }
  }
  if (document.body) walk(document.body, 0);
  return { nodes, truncated: nodes.length >= most };
}
