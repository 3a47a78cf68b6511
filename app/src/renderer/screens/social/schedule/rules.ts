// What can be said of a post before the platform is asked.
import { mediaKind, networkIds } from '../../kits/social/index.ts';
import { networkAllows, type Catalog } from '../limits/catalog.ts';
import type { Item, Kind } from '../records.ts';
import { t } from '../words.ts';

export const USUAL_NETWORKS = ['instagram', 'tiktok', 'youtube', 'facebook', 'linkedin'];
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

/** Why it can't be made, else nothing. */
export function draftTrouble({ text, files }: Draft): string {
  const kinds = files.map(mediaKind);
  if (!text.trim() && !files.length) return t('sched.compose.empty');
  if (kinds.includes('other')) return t('sched.compose.badFile');
  return kinds.includes('video') && files.length > 1 ? t('sched.compose.oneVideo') : '';
}

/** Its first line, else the first file's name. */
export function draftTitle({ text, files }: Draft): string {
  const [line = ''] = text.trim().split('\n');
  const name = files[0]?.name.replace(/\.[^.]*$/, '') ?? '';
  return [...(line.trim() || name || t('sched.compose.untitled'))].slice(0, TITLE_MAX).join('');
}

/** A video takes the place of everything; pictures take the place of a video. */
export function withFiles(before: readonly File[], picked: readonly File[]): File[] {
  const isVideo = (file: File) => mediaKind(file) === 'video';
  if (!picked.length) return [...before];
  if (picked.some(isVideo)) return [picked[0]!];
  return [...before.filter((file) => !isVideo(file)), ...picked].slice(0, MOST_FILES);
}

/** Networks that take this kind of content, the item's own first. While the kind isn't known, all of them. */
export function offeredNetworks(
  catalog: Catalog | undefined,
  kind: Kind | undefined,
  named: readonly (readonly string[])[],
): string[] {
  const all = [...new Set([...named.flat(), ...USUAL_NETWORKS])].filter((id) => networkIds.includes(id));
  return kind ? all.filter((id) => networkAllows(catalog, id, kind)) : all;
}

/** A check holds for just this content on this network. */
export const versionsKey = (item: Item | undefined) =>
  [item?.approvedVersion, item?.currentVersion, item?.slides.join(',')].join('|');
