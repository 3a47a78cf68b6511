// Collects what is uploaded besides a screen's record: markup, text, files and facts about the document.
import { READOUT } from './shared/deep.ts';
import { short } from './shared/text.ts';

export function swOuterHtml(maxBytes = 5_000_000) {
  const readout = new RegExp(`<${READOUT}[^]*?</${READOUT}>`, 'gi');
  const html = `<!DOCTYPE html>\n${document.documentElement.outerHTML}`.replace(readout, '');
  const most = maxBytes || 5_000_000;
  return { html: html.slice(0, most), truncated: html.length > most, bytes: html.length };
}

function isRendered(parent: Element): boolean {
  let below: Element | null = null;
  let at: Element | null = parent;
  for (let steps = 0; at && steps < 60; steps++) {
    const { display, visibility } = getComputedStyle(at);
    if (display === 'none' || visibility === 'hidden') return false;
    if (at instanceof HTMLDetailsElement && !at.open && below?.tagName !== 'SUMMARY') return false;
    below = at;
    const root: Node = at.getRootNode();
    at = at.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  }
  return true;
}

export function swVisibleText(max = 40_000) {
  const most = max || 40_000;
  const parts: string[] = [];
  let total = 0;
  function read(root: Element | ShadowRoot, depth: number) {
    const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    for (let node = nodes.nextNode(); node && total < most; node = nodes.nextNode()) {
      const { parentElement: parent } = node;
      const text = short(node.nodeValue, Infinity);
      if (!text || !parent || /^(?:SCRIPT|STYLE|NOSCRIPT|TEMPLATE)$/.test(parent.tagName)) continue;
      const { width, height } = parent.getBoundingClientRect();
      if (width < 1 || height < 1 || !isRendered(parent)) continue;
      parts.push(text);
      total += text.length + 1;
    }
    if (depth === 10) return;
    for (const { shadowRoot, tagName } of root.querySelectorAll('*'))
      if (total < most && shadowRoot && tagName.toLowerCase() !== READOUT) read(shadowRoot, depth + 1);
  }
  if (document.body) read(document.body, 0);
  return { text: parts.join('\n').slice(0, most), truncated: total >= most };
}

export async function swFetchAssets(urls: string[], maxBytesEach = 400_000) {
  const assets: { url: string; base64: string; content_type: string; bytes: number }[] = [];
  for (const url of urls.slice(0, 30)) {
    try {
      const answer = await fetch(url, { credentials: 'include' });
      const body = await answer.blob();
      if (!answer.ok || body.size > (maxBytesEach || 400_000)) continue;
      const data = await new Promise<string>((resolve, reject) => {
        const reader = new FileReader();
        reader.onload = () => resolve(String(reader.result));
        reader.onerror = () => reject(new Error('unreadable'));
        reader.readAsDataURL(body);
      });
      const content_type = body.type || answer.headers.get('content-type') || '';
      assets.push({ url, base64: data.slice(data.indexOf(',') + 1), content_type, bytes: body.size });
    } catch {
      // this file can't be loaded, but the others may be
    }
  }
  return assets;
}

export const swFrameInfo = () => ({
  url: location.href,
  w: innerWidth,
  h: innerHeight,
  top: window === window.top,
  title: document.title,
});

export function swDocumentResponse() {
  const [entry] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return { status: Number(entry?.responseStatus) || 0 };
}

/** The names of the page's cookies, without their values. */
export function swCookieNames(): string[] {
  try {
    const names = document.cookie.split(';').map((one) => one.split('=')[0]!.trim());
    return names.filter(Boolean).slice(0, 40);
  } catch {
    return [];
  }
}
