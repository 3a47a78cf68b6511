// Reads what this computer can tell of a file before it is uploaded.
import { endMedia } from '../../../shared/end-media.ts';
import { endingOf, mediaKind, type MediaKind } from '../../kits/social/index.ts';

const LONGEST_READ_MS = 8000;

export interface MediaFacts {
  name: string;
  size: number;
  ending: string;
  media: MediaKind;
  /** How long a video plays, and the width and height in pixels, as far as they could be read. */
  seconds?: number;
  width?: number;
  height?: number;
}

/** Reads the facts about a file. Never rejects: facts that can't be read in time are left out. */
export async function readMediaFacts(file: File): Promise<MediaFacts> {
  const facts = { name: file.name, size: file.size, ending: endingOf(file.name), media: mediaKind(file) };
  if (facts.media === 'other' || /^hei[cf]$/.test(facts.ending)) return facts;
  const address = URL.createObjectURL(file);
  const reading = facts.media === 'video' ? videoFacts(address) : pictureFacts(address);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLong = new Promise<object>((resolve) => (timer = setTimeout(resolve, LONGEST_READ_MS, {})));
  try {
    return { ...facts, ...(await Promise.race([reading, tooLong]).catch(() => ({}))) };
  } finally {
    clearTimeout(timer);
    URL.revokeObjectURL(address);
  }
}

function videoFacts(address: string): Promise<Partial<MediaFacts>> {
  const video = document.createElement('video');
  return new Promise<Partial<MediaFacts>>((resolve, reject) => {
    video.muted = true;
    video.preload = 'metadata';
    video.onloadedmetadata = () =>
      resolve({
        seconds: Number.isFinite(video.duration) ? video.duration : undefined,
        width: video.videoWidth || undefined,
        height: video.videoHeight || undefined,
      });
    video.onerror = reject;
    video.src = address;
  }).finally(() => endMedia(video));
}

async function pictureFacts(address: string): Promise<Partial<MediaFacts>> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  return { width: picture.naturalWidth || undefined, height: picture.naturalHeight || undefined };
}
