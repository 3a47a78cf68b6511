// What the review shows, computed from the platform's data and the owner's choices.
import { isPastReview, type ItemDetail, type ReviewComment, type Version } from '../records.ts';
import { formatTime } from '../../kits/social/index.ts';
import { t } from '../words.ts';

export type CommentFilter = 'open' | 'all';

/** The comments on this version and earlier ones: first those on a whole version, then by their time in the video. */
export function relevantComments(
  comments: readonly ReviewComment[],
  version: Version | undefined,
  filter: CommentFilter,
): ReviewComment[] {
  if (!version) return [];
  return comments
    .filter(({ version: on, versionNumber, status }) => {
      const isHere = on === version.id || (versionNumber > 0 && versionNumber < version.number);
      return isHere && (filter === 'all' || status !== 'resolved');
    })
    .sort((one, other) => (one.seconds ?? -1) - (other.seconds ?? -1));
}

export interface Chosen {
  version: string;
  comment: string;
  filter: CommentFilter;
}

export function derive({ item, versions, comments, copy }: ItemDetail, chosen: Chosen) {
  const ready = versions.filter(({ state, number }) => state === 'ready' && number > 0);
  const version = ready.find(({ id }) => id === chosen.version) ?? ready.at(-1);
  const lastReady = ready.at(-1)?.created ?? '';
  const shown = relevantComments(comments, version, chosen.filter);
  const isApprovedHere = item.stage === 'approved' && !!version && item.approvedVersion === version.id;
  const textIsApproved = item.kind === 'text' && isPastReview(item.stage);
  return {
    ready,
    version,
    /** The latest version that the platform couldn't read, unless a readable version came after it. */
    failed: versions.findLast(({ state, created }) => state === 'failed' && created > lastReady),
    isPending: versions.some(({ state }) => state === 'uploading' || state === 'processing'),
    comments: shown,
    selected: shown.find(({ id }) => id === chosen.comment),
    openCount: relevantComments(comments, version, 'open').filter(({ status }) => status === 'open').length,
    isApprovedHere,
    textIsApproved,
    defaultCopy: copy.find(({ platform }) => platform === 'default') ?? copy[0],
  };
}

/** The text that the owner pastes into Claude: every open comment, on any version. */
export function claudeRequest({ item, comments }: ItemDetail, version: Version): string {
  const list = comments
    .filter(({ status }) => status === 'open')
    .sort(
      (one, other) => one.versionNumber - other.versionNumber || (one.seconds ?? -1) - (other.seconds ?? -1),
    )
    .map(({ seconds, versionNumber, body }) => {
      const at = seconds === null ? t('review.wholeVersion') : formatTime(seconds);
      return `${at} (${t('version', { n: versionNumber })}): ${body}`;
    })
    .join('\n');
  return t('review.claudePrompt', { title: item.title, n: version.number, id: item.id, list });
}
