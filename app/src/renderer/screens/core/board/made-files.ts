// Finds the results among the files in an agent's conversation. Most files are trials, frames and screenshots.
import { isMachineName, kindOfAddress, type Made, type SiteAddresses } from '../results/addresses.ts';
import type { MadeFile } from '../routes.ts';

const TRIAL = /^(diag|debug|test|tmp|temp|check)([-_ .\d]|$)/i;
const HELPERS = ['code.python', 'web.fetch', 'web.search'];
const FILE_NAME = /[.][a-z\d]{2,5}$/i;

interface Found {
  made: Made[];
  still: string;
}

/** `files` come newest first. `before` is what was found earlier for the same card. */
export function resultsAmong(files: MadeFile[], before: Found, site: SiteAddresses): Found {
  const outdated = new Set<string>();
  const titles = new Set<string>();
  const listed = files.filter(
    ({ url, kind }) => url && !(kind === 'link' && kindOfAddress(url) === 'page' && !url.includes('/apps/')),
  );
  for (const { title, url } of listed) {
    const isNamed = title && !isMachineName(title);
    // trials don't count, and of several files with the same name only the newest does
    if (TRIAL.test(title) || (isNamed && titles.has(title))) outdated.add(site.path(url));
    else if (isNamed) titles.add(title);
  }

  let made = before.made.filter(({ url }) => !outdated.has(site.path(url)));
  const good = listed.filter(
    ({ url, title, tool }) =>
      !outdated.has(site.path(url)) &&
      site.isResult(url) &&
      !HELPERS.includes(tool) &&
      title !== 'web.fetch' &&
      !(tool === 'web.screenshot' && isMachineName(title)),
  );
  const rank = ({ url, title }: MadeFile) =>
    kindOfAddress(url) === 'video' ? 0 : isMachineName(title) ? 2 : 1;
  const hasNamed = good.some((file) => rank(file) < 2 && kindOfAddress(file.url) !== 'page');
  const shown = good
    .filter((file) => !hasNamed || rank(file) < 2)
    .sort((one, other) => rank(one) - rank(other));

  for (const file of shown) {
    const title = !isMachineName(file.title) && FILE_NAME.test(file.title) ? file.title : '';
    const path = site.path(file.url);
    const known = made.find(({ url }) => url.endsWith(path));
    if (!known) made = [...made, { url: file.url, kind: kindOfAddress(file.url), title }];
    else if (title) made = made.map((one) => (one === known ? { ...one, title } : one));
  }

  const drawn = listed.find(({ url }) => url.includes('genimg_') && kindOfAddress(url) === 'image');
  const still = before.still || made.find(({ kind }) => kind === 'image')?.url || drawn?.url || '';
  if (hasNamed) made = made.filter(({ url }) => !url.includes('genimg_'));
  const order = { video: 0, image: 1, page: 2 };
  return { made: made.sort((one, other) => order[one.kind] - order[other.kind]), still };
}
