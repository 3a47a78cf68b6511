/** Where a file that a video plan uses is: on this computer, the platform or the web. Empty if `source` isn't valid. */
import { resolve } from 'node:path';
import { textOrJson } from '../../foundation/outside-values.ts';
import { PlanError, type VideoPlan } from './video-plan.ts';

export function sourceKind(source: unknown): 'url' | 'platform' | 'local' | '' {
  const text = textOrJson(source).trim();
  if (/^https:\/\//i.test(text)) return 'url';
  if (text.startsWith('/api/')) return 'platform';
  const isLocal = /^([a-z]:[\\/]|\\\\)/i.test(text) || (process.platform !== 'win32' && text.startsWith('/'));
  return isLocal ? 'local' : '';
}

export function checkSource(source: unknown, where: string): string {
  if (!sourceKind(source)) {
    const shown = JSON.stringify(textOrJson(source || '').slice(0, 120));
    throw new PlanError(
      `${where}: source must be an absolute local path, a platform path or an https URL (got ${shown})`,
    );
  }
  const text = textOrJson(source).trim();
  if (text.includes('\0')) throw new PlanError(`${where}: malformed source`);
  return text;
}

/** All sources of a plan in their order. The same source may appear more than once. */
export function sourcesOf({ scenes, overlays, voiceover, music, assets }: VideoPlan): string[] {
  const shown = [...scenes, ...overlays].flatMap((part) => ('source' in part ? [part.source] : []));
  return [...shown, ...[voiceover, music].flatMap((sound) => sound?.source ?? []), ...assets.values()];
}

/** The plan's files on this computer, as absolute paths without repetitions. */
export function localSources(plan: VideoPlan): string[] {
  const local = sourcesOf(plan).filter((source) => sourceKind(source) === 'local');
  return [...new Set(local.map((source) => resolve(source)))];
}
