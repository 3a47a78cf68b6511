import type { Artifact } from '../../../../shared/records/media.ts';

/** One entry for each thing made, the first. The platform lists a picture under several addresses, so its title counts too. */
export function distinctArtifacts(list: readonly Artifact[]): Artifact[] {
  const seen = new Set<string>();
  return list.filter(({ kind, title, url }) => {
    const keys = (kind === 'image' ? [url, title] : [url]).filter(Boolean);
    if (keys.some((key) => seen.has(key))) return false;
    for (const key of keys) seen.add(key);
    return true;
  });
}

/** Where a page had no title, the platform gives the name of the tool that opened it. */
export const artifactName = ({ title, tool, url }: Artifact) => (title !== tool && title) || url;

/** A page is opened; everything else is a file, and is saved. */
export const isPage = ({ kind }: Artifact) => kind === 'site' || kind === 'link';
