// Checks whether an address belongs to the platform.

/** The full address of a platform path. Throws for a path that could lead elsewhere. */
export function platformUrl(route: string | undefined, base: string): string {
  const path = String(route ?? '/');
  if (!/^\/(?!\/)/.test(path) || /[\0-\x20\\]/.test(path)) throw new Error('Invalid platform path');
  // older links to an app's editor have this form, which the platform no longer knows
  const { href } = new URL(path.replace(/^\/studio\/([^/?#]+)$/, '/apps/$1/editor'), base);
  if (!samePlatform(href, base)) throw new Error('Invalid platform origin');
  return href;
}

/** Whether the address is on the platform. A "blob:" address isn't, though its `origin` is that of a page there. */
export function samePlatform(address: string, base: string): boolean {
  if (!URL.canParse(address)) return false;
  const [page, platform] = [new URL(address), new URL(base)];
  return page.protocol === platform.protocol && page.host === platform.host;
}
