// Collects the text of all style sheets that can be read, including those of web components.
import { READOUT } from './shared/deep.ts';

export async function swStylesheetsText({ maxBytes = 1_500_000 }: { maxBytes?: number } = {}) {
  const most = maxBytes || 1_500_000;
  const chunks: string[] = [];
  const missing: string[] = [];
  let bytes = 0;
  function add(label: string, text: string) {
    if (!text || bytes >= most) return;
    const chunk = `/* sheet: ${label} */\n${text.slice(0, most - bytes)}\n`;
    chunks.push(chunk);
    bytes += chunk.length;
  }
  const textOf = (sheet: CSSStyleSheet) => {
    try {
      return [...sheet.cssRules].map(({ cssText }) => cssText).join('\n');
    } catch {
      return undefined;
    }
  };

  const roots: (Document | ShadowRoot)[] = [document];
  for (let at = 0; at < roots.length && roots.length < 400; at++)
    for (const { shadowRoot, tagName } of roots[at]!.querySelectorAll('*'))
      if (shadowRoot && tagName.toLowerCase() !== READOUT) roots.push(shadowRoot);
  for (const root of roots) {
    const host = root instanceof ShadowRoot ? (root.host?.tagName.toLowerCase() ?? '?') : '';
    for (const sheet of root.adoptedStyleSheets)
      add(host ? `(adopted ${host})` : '(adopted)', textOf(sheet) ?? '');
    if (host)
      for (const style of root.querySelectorAll('style')) add(`(shadow ${host})`, style.textContent ?? '');
  }
  for (const sheet of document.styleSheets) {
    const text = textOf(sheet);
    if (text !== undefined) add(sheet.href ?? '(inline)', text);
    else if (sheet.href && missing.length < 20) missing.push(sheet.href);
  }
  return {
    css: chunks.join('\n'),
    bytes,
    sheets: document.styleSheets.length,
    shadow_roots: roots.length - 1,
    missing,
  };
}
