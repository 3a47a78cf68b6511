// Removes from a text what must not leave this computer: the owner's folders, e-mail addresses and secrets.

interface Private {
  profile: string;
  home: string;
  /** The session secret; empty if nobody is signed in. */
  sessionSecret: string;
}

/** Shorter values aren't replaced, since they could be part of any word. */
const SHORTEST = 4;

/** The patterns are applied in this order. None may backtrack, so that a long text takes linear time. */
const patterns: [found: RegExp, replacement: string][] = [
  [/qve2_session=[^;\s"']*/gi, 'qve2_session=<redacted>'],
  [
    // finds these words also at the end of a longer name, as in "access_token"
    /(?<![a-z\d])((?:bearer|token|secret|password|passwd|api[_-]?key|authorization)["']?\s*[:=]\s*["']?)(?:(?:bearer|basic)\s+)?[^\s"',;}]+/gi,
    '$1<redacted>',
  ],
  [/\b(bearer +["']?)(?![:=])[^\s"',;}]+/gi, '$1<redacted>'],
  [/(?<![\p{L}\d_.%+-])[\p{L}\d_.%+-]+@[\p{L}\d.-]+\.\p{L}{2,}/gu, '<email>'],
  [/[\w-]{32,}/g, '<long-id>'],
];

export function withoutPrivateData(text: string, { profile, home, sessionSecret }: Private): string {
  let clean = sessionSecret.length < SHORTEST ? text : text.replaceAll(sessionSecret, '<redacted>');
  clean = withoutFolder(clean, profile, '<profile>'); // the profile first, since it usually lies inside the home folder
  clean = withoutFolder(clean, home, '~');
  return patterns.reduce((rest, [found, replacement]) => rest.replace(found, replacement), clean);
}

/** Replaces a folder's path, also with the other slash, with "\\" as in JSON, in another letter case or URL-encoded. */
function withoutFolder(text: string, folder: string, replacement: string): string {
  if (folder.length < SHORTEST) return text;
  const names = folder.split(/[\\/]/).map((name) => `(?:${literal(name)}|${literal(encodeURI(name))})`);
  return text.replace(new RegExp(names.join(String.raw`(?:/|\\\\?)`), 'gi'), replacement);
}

const literal = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
