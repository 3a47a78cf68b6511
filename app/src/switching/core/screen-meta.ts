// Builds a screen's record for the platform. It describes the page fully and its frames briefly, and names the screen.
import type { ScreenKind } from '../../shared/records/capture.ts';
import type { Via } from './crawl-record.ts';
import type { FrameResult } from './host.ts';
import type { PageRecord } from './page/record/collect-page.ts';
import { hashString, normalizeUrl, screenKey } from './url-identity.ts';

export interface ScreenToCapture {
  url: string;
  norm: string;
  state: ScreenKind;
  parentId: string;
  via: Via | null;
  depth: number;
  fingerprint?: string;
  frameUrl?: string;
}

export type ScreenMeta = PageRecord & {
  frames_meta: ReturnType<typeof shortened>[];
} & Record<string, unknown>;

export const shortened = ({ frameId, result }: FrameResult<PageRecord>) => ({
  frameId,
  url: result.url,
  title: result.title,
  tables: result.tables,
  forms: result.forms,
  kv_pairs: result.kv_pairs,
  nav: result.nav,
  collections: result.collections,
  interactive: result.interactive.slice(0, 120),
  text: result.text.slice(0, 2000),
  layout_regions: result.layout_regions,
  design_tokens: result.design_tokens,
  assets: result.assets.slice(0, 60),
  quality: result.quality ?? {},
  media: result.media ?? [],
  svg_references: result.svg_references ?? [],
  disclosures: result.disclosures ?? [],
  trees: result.trees ?? [],
  indicators: result.indicators ?? [],
});

type Shown = Pick<PageRecord, 'title' | 'overlay'>;

/** What identifies a screen. The platform keeps one screen for each `screen_key`, so a later screen replaces it. */
export const identityOf = (target: ScreenToCapture, shown: Shown) => ({
  screen_key: screenKey(target.norm, fingerprintOf(target, shown)),
  url: target.url,
  normalized_url: target.norm,
  template_key: normalizeUrl(target.url).template,
  state: target.state,
  parent_screen_id: target.parentId,
  via: target.via,
  depth: target.depth,
  frame_url: target.frameUrl ?? '',
});

function fingerprintOf({ state, fingerprint, frameUrl }: ScreenToCapture, { title, overlay }: Shown): string {
  if (state === 'page') return frameUrl ? hashString(`frame:${frameUrl}`) : '';
  const selector = 'selector' in overlay ? String(overlay.selector) : '';
  return fingerprint || hashString(title + selector + state);
}

type Part = Record<string, unknown>;
const listOf = (value: unknown) => (Array.isArray(value) ? (value as Part[]) : []);

/** Removes the least important parts of a screen's record. Used after the platform has refused the whole record. */
export function slimMeta(meta: Record<string, unknown>): Record<string, unknown> {
  const slimTable = ({ rows, deep, ...table }: Part) => {
    const { samples: _samples, ...kept } = (deep ?? {}) as Part;
    return { ...table, rows: listOf(rows).slice(0, 4), ...(deep !== undefined && { deep: kept }) };
  };
  const slim: Record<string, unknown> = {
    ...meta,
    inline_svgs: listOf(meta['inline_svgs'])
      .slice(0, 10)
      .map(({ hash, rect }) => ({ hash, rect })),
    text: String(meta['text'] ?? '').slice(0, 2000),
    frames_meta: listOf(meta['frames_meta'])
      .slice(0, 3)
      .map((frame) => ({ ...frame, text: '', interactive: listOf(frame['interactive']).slice(0, 30) })),
    tables: listOf(meta['tables']).map(slimTable),
    collections: listOf(meta['collections']).map((one) => ({ ...one, sample_html: '' })),
    assets: listOf(meta['assets']).slice(0, 80),
  };
  const fills = listOf(meta['form_fills']);
  if (fills.length)
    slim['form_fills'] = fills.map((one) => ({ ...one, filled: listOf(one['filled']).slice(0, 12) }));
  for (const [name, most] of [
    ['jquery_handlers', 20],
    ['listeners', 20],
    ['scripts', 40],
  ] as const)
    if (name in meta) slim[name] = listOf(meta[name]).slice(0, most);
  return slim;
}
