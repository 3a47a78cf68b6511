import type { Artifact } from '../../../../shared/records/media.ts';

/** Removes duplicates. The platform may list a picture under several addresses, so its title is compared too. */
export function distinctArtifacts(list: readonly Artifact[]): Artifact[] {
  const seen = new Set<string>();
  return list.filter(({ kind, title, url }) => {
    const keys = (kind === 'image' ? [url, title] : [url]).filter(Boolean);
    if (keys.some((key) => seen.has(key))) return false;
    for (const key of keys) seen.add(key);
    return true;
  });
}

/**
 * The artifact's title, else its address. If a web page has no title, the platform sends the name of a tool instead,
 * which isn't shown.
 */
export const artifactName = ({ title, tool, url }: Artifact) => (title !== tool && title) || url;

/** Whether an artifact is a web page, which is opened. Everything else is a file and is saved. */
export const isPage = ({ kind }: Artifact) => kind === 'site' || kind === 'link';
