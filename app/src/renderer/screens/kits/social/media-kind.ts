const VIDEO = ['mp4', 'mov', 'm4v', 'webm', 'avi', 'mkv'];
const IMAGE = ['jpg', 'jpeg', 'png', 'webp', 'gif', 'heic', 'heif'];

export type MediaKind = 'video' | 'image' | 'other';

/** The part after the last dot, in lower case; the whole name if there is no dot. */
export const endingOf = (name: string) => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

export function mediaKind({ name, type }: Pick<File, 'name' | 'type'>): MediaKind {
  if (type.startsWith('video/') || VIDEO.includes(endingOf(name))) return 'video';
  return type.startsWith('image/') || IMAGE.includes(endingOf(name)) ? 'image' : 'other';
}
