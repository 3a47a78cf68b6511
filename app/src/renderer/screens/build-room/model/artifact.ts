// The results of the builder (the build room's agent), and which links may lead to them.
import { text, type Fields } from './fields.ts';

/** A result: a safe link to it, or the platform's record of it without the unsafe links. */
export type Artifact = string | Fields;

const LINKS = ['url', 'asset_url', 'output_url', 'preview_url'];
const NOWHERE = 'https://nowhere.invalid';

/** Returns the link if it is a web address or a path on the platform, else an empty text. */
export function safeLink(value: unknown): string {
  const link = text(value);
  if (!link || /[\0-\x1f\x7f\\]/.test(link) || link.startsWith('//') || !URL.canParse(link, NOWHERE))
    return '';
  const { protocol, origin } = new URL(link, NOWHERE);
  const isRelative = !/^[a-z][a-z\d+.-]*:/i.test(link);
  return /^https?:$/.test(protocol) && (!isRelative || origin === NOWHERE) ? link : '';
}

export function safeArtifact(value: unknown, otherwise = ''): Artifact | undefined {
  const fallback = safeLink(otherwise);
  if (typeof value === 'string') return safeLink(value) || fallback || undefined;
  if (typeof value !== 'object' || !value) return fallback ? { url: fallback } : undefined;
  const record: Fields = { ...value };
  for (const name of LINKS) {
    if (!(name in record)) continue;
    record[name] = safeLink(record[name]);
    if (!record[name]) delete record[name];
  }
  if (fallback && !LINKS.some((name) => record[name])) record.url = fallback;
  return record;
}

export function artifactLink(artifact: Artifact | undefined): string {
  if (typeof artifact !== 'object') return artifact ?? '';
  return (
    text(artifact.preview_url) || text(artifact.url) || text(artifact.asset_url) || text(artifact.output_url)
  );
}

export const artifactTitle = (artifact: Artifact | undefined) =>
  typeof artifact === 'object' ? text(artifact.title) : '';
