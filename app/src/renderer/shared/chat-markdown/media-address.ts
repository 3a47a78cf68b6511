// Recognises addresses of pictures, videos and sounds that are stored on the platform.

export type MediaKind = 'image' | 'video' | 'audio';

const extensions: [MediaKind, RegExp][] = [
  ['image', /\.(png|jpe?g|webp|gif|avif)$/i],
  ['video', /\.(mp4|webm|mov|m4v)$/i],
  ['audio', /\.(mp3|wav|m4a|ogg|aac|opus)$/i],
];

const mediaPath = /^\/api\/(?:uploads|agent-media|agents\/files)\/[^\s?]+/;
/** Matches ".." in any spelling, and backslashes: such a path could leave its folder. */
const climbsOut = /(?:\.|%2e){2}|\\/i;

let origins: string[] = [];

/** Sets the platform's address. Before that, only paths without a host are recognised. */
export function knowPlatformOrigin(origin: string) {
  const host = new URL(origin).host.replace(/^www\./, '');
  origins = [`https://${host}`, `https://www.${host}`];
}

/** The path of a file on the platform, without host and query; empty for any other address. */
export function platformMediaPath(address: string): string {
  const origin = origins.find((one) => address.startsWith(`${one}/`)) ?? '';
  const [path = ''] = mediaPath.exec(address.slice(origin.length)) ?? [];
  return climbsOut.test(path) || /[\s#]/.test(address) ? '' : path;
}

export function mediaKind(path: string): MediaKind | '' {
  return extensions.find(([, extension]) => extension.test(path))?.[0] ?? '';
}
