// What the platform gets to know of a screen: the record of its page, and the essence of the other documents in it.
import type { FrameResult } from './host.ts';
import type { PageRecord } from './page/record/collect-page.ts';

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
