// Which addresses are the platform's.

/** The whole address of a platform path. Throws for one that could lead elsewhere. */
export function platformUrl(route: string | undefined, base: string): string {
  const path = String(route ?? '/');
  if (!/^\/(?!\/)/.test(path) || /[\0-\x20\\]/.test(path)) throw new Error('Invalid platform path');
  // older links name an app's editor this way, and the platform has no such page
  const { href } = new URL(path.replace(/^\/studio\/([^/?#]+)$/, '/apps/$1/editor'), base);
  if (!samePlatform(href, base)) throw new Error('Invalid platform origin');
  return href;
}

/** A "blob:" address has the origin of its maker, but is no page of the platform. */
export function samePlatform(address: string, base: string): boolean {
  if (!URL.canParse(address)) return false;
  const [page, platform] = [new URL(address), new URL(base)];
  return page.protocol === platform.protocol && page.host === platform.host;
}
