// The rules for a new post of text and files: its kind, its title, and why it can't be posted.
import { mediaKind } from '../../kits/social/index.ts';
import type { Kind } from '../records.ts';
import { t } from '../words.ts';

const MOST_FILES = 20;
export const CAPTION_MAX = 2200;
const TITLE_MAX = 80;

export interface Draft {
  text: string;
  files: readonly File[];
}

export function draftKind(files: readonly File[]): Kind {
  if (!files.length) return 'text';
  if (files.some((file) => mediaKind(file) === 'video')) return 'video';
  return files.length > 1 ? 'carousel' : 'image';
}

/** Why the post can't be made; empty if it can. */
export function draftTrouble({ text, files }: Draft): string {
  const kinds = files.map(mediaKind);
  if (!text.trim() && !files.length) return t('sched.compose.empty');
  if (kinds.includes('other')) return t('sched.compose.badFile');
  return kinds.includes('video') && files.length > 1 ? t('sched.compose.oneVideo') : '';
}

/** The first line of the text, else the first file's name. */
export function draftTitle({ text, files }: Draft): string {
  const [line = ''] = text.trim().split('\n');
  const name = files[0]?.name.replace(/\.[^.]*$/, '') ?? '';
  return [...(line.trim() || name || t('newPost'))].slice(0, TITLE_MAX).join('');
}

/** Adds the picked files. A video replaces all other files; pictures replace a video. */
export function withFiles(before: readonly File[], picked: readonly File[]): File[] {
  const isVideo = (file: File) => mediaKind(file) === 'video';
  if (!picked.length) return [...before];
  const video = picked.find(isVideo);
  if (video) return [video];
  return [...before.filter((file) => !isVideo(file)), ...picked].slice(0, MOST_FILES);
}
