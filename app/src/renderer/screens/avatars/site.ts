// What lies outside the app: the avatar provider's player and website, and addresses to share.
import { appInfo } from '../../shared/app-info.ts';
import { qv2 } from '../../shared/qv2.ts';
import type { MakingContext } from '../kits/making/index.ts';

/** `learnSite` fills this before the screen is mounted. */
export const site = { playerScript: '', providerConsole: '' };

export async function learnSite() {
  const { avatar_script, avatar_console } = await appInfo();
  Object.assign(site, { playerScript: avatar_script, providerConsole: avatar_console });
}

/** An address that may be shared and opened: a secure one, or the platform's own. Empty for any other. */
export const linkTo = (ctx: MakingContext, address: string) =>
  /^https:\/\//i.test(address) || (/^http:\/\//i.test(address) && ctx.ownPath(address)) ? address : '';

/** Opens an address in the browser. False if the browser wasn't opened. */
export async function openedOutside(ctx: MakingContext, address: string): Promise<boolean> {
  const link = linkTo(ctx, address);
  if (!link) return false;
  const { ok } = await qv2.openExternal(link).catch(() => ({ ok: false }));
  return ok;
}
