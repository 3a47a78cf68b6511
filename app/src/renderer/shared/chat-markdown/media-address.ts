// Which addresses in a reply name a picture, a clip or a sound that the platform keeps.

export type MediaKind = 'image' | 'video' | 'audio';

const extensions: [MediaKind, RegExp][] = [
  ['image', /\.(png|jpe?g|webp|gif|avif)$/i],
  ['video', /\.(mp4|webm|mov|m4v)$/i],
  ['audio', /\.(mp3|wav|m4a|ogg|aac|opus)$/i],
];

const mediaPath = /^\/api\/(?:uploads|agent-media|agents\/files)\/[^\s?]+/;
/** A way out of the folder, however it is spelled. */
const climbsOut = /(?:\.|%2e){2}|\\/i;

let origins: string[] = [];

/** Until it is known, only an address without an origin is taken for the platform's. */
export function knowPlatformOrigin(origin: string) {
  const host = new URL(origin).host.replace(/^www\./, '');
  origins = [`https://${host}`, `https://www.${host}`];
}

/** The path without origin and query; empty for every other address. */
export function platformMediaPath(address: string): string {
  const origin = origins.find((one) => address.startsWith(`${one}/`)) ?? '';
  const [path = ''] = mediaPath.exec(address.slice(origin.length)) ?? [];
  return climbsOut.test(path) || /[\s#]/.test(address) ? '' : path;
}

export function mediaKind(path: string): MediaKind | '' {
  return extensions.find(([, extension]) => extension.test(path))?.[0] ?? '';
}
