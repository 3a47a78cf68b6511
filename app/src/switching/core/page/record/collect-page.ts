// Collects the record of one document of a screen without a pause, in which the page could change.
import { deepQ, deepWalk } from '../shared/deep.ts';
import { childrenOf } from '../shared/plain.ts';
import { visible } from '../shared/sight.ts';
import { collectAssets } from './assets.ts';
import { cssPath, cuts, rectOf, referencedText, type Rect, type Safety } from './common.ts';
import {
  breadcrumbs,
  collections,
  disclosures,
  indicators,
  labelledValues,
  storageKeys,
  trees,
} from './details.ts';
import { collectForms } from './forms.ts';
import { addIconClasses, collectInventory } from './inventory.ts';
import { collectLook } from './look.ts';
import {
  frameworkHints,
  headings,
  layoutRegions,
  mainText,
  metaValues,
  navigationEntries,
} from './outline.ts';
import { collectOverlay } from './overlay.ts';
import { collectTables } from './tables.ts';

interface CollectOptions {
  safety?: Safety;
  stampAttr?: string;
  maxRows?: number;
  maxInteractive?: number;
  maxText?: number;
}

export type PageRecord = ReturnType<typeof swCollectPage>;
export type { InventoryEntry } from './inventory.ts';

export function swCollectPage(options: CollectOptions = {}) {
  const stamp_attr = options.stampAttr || 'data-qve2-swid';
  const shadow = deepWalk();
  const framework_hints = frameworkHints();
  const layout_regions = layoutRegions();
  const nav = navigationEntries();
  const headingList = headings();
  const text = mainText(options.maxText || 6000);
  const tables = collectTables(options.maxRows || 12);
  const forms = collectForms();
  const disclosureList = disclosures();
  const treeList = trees();
  const indicatorList = indicators();
  const kv_pairs = labelledValues();
  const inventory = collectInventory(stamp_attr, options.maxInteractive || 250, options.safety ?? {});
  const all = deepQ('*');
  const { design_tokens, masks, backgrounds, visible_scanned } = collectLook(all);
  const files = collectAssets(masks, backgrounds);
  const collectionList = collections(all);
  const trail = breadcrumbs();
  addIconClasses(inventory);
  const storage_keys = storageKeys();
  const overlay = collectOverlay(all);
  const charts = deepQ(
    'canvas, .recharts-wrapper, .highcharts-container, .apexcharts-canvas, [class*="chart"] svg',
  );
  const frames = deepQ('iframe, frame').filter(visible).slice(0, 12).map(frameOf);
  const fields = forms.flatMap((form) => (form as { fields: { options_truncated?: boolean }[] }).fields);
  if (shadow.truncated) cuts.any = true;

  const { documentElement: root } = document;
  return {
    url: location.href,
    title: document.title,
    lang: root.getAttribute('lang') ?? '',
    dir: getComputedStyle(root).direction || document.dir || 'ltr',
    viewport: { w: innerWidth, h: innerHeight, dpr: devicePixelRatio },
    doc: { scrollHeight: root.scrollHeight, scrollWidth: root.scrollWidth },
    meta: metaValues(),
    framework_hints,
    layout_regions,
    nav,
    headings: headingList,
    text,
    tables,
    forms,
    disclosures: disclosureList,
    trees: treeList,
    indicators: indicatorList,
    kv_pairs,
    interactive: inventory.interactive,
    collections: collectionList,
    breadcrumbs: trail,
    storage_keys,
    design_tokens,
    ...files,
    frames,
    chart_count: charts.length,
    overlay,
    quality: {
      broken_images: deepQ('img').filter(isBroken).length,
      unlabelled_canvases: deepQ('canvas').filter(isUnlabelled).length,
      collector_truncated: cuts.any,
      truncated_options: fields.filter((field) => field.options_truncated).length,
    },
    dom_stats: { nodes: all.length, depth: depthOf(document.body), visible_scanned },
    shadow: {
      open_roots: shadow.roots,
      unreadable_hosts: shadow.unreadable,
      scanned: shadow.visits,
      truncated: shadow.truncated,
      third_party_hosts: shadow.third,
    },
    interactive_truncated: inventory.truncated,
    stamp_attr,
  };
}

const frameOf = (frame: Element): { selector: string; src: string; rect: Rect; name: string } => ({
  selector: cssPath(frame),
  src: frame.getAttribute('src') ?? '',
  rect: rectOf(frame),
  name: frame.getAttribute('name') ?? '',
});

function isBroken(element: Element): boolean {
  const image = element as HTMLImageElement;
  const hasSource = Boolean(image.currentSrc || image.getAttribute('src'));
  return visible(image) && hasSource && image.complete && image.naturalWidth === 0;
}

const isUnlabelled = (canvas: Element) =>
  visible(canvas) &&
  !canvas.getAttribute('aria-label')?.trim() &&
  !referencedText(canvas, 'aria-labelledby') &&
  !canvas.textContent?.trim(); // the text inside a canvas isn't drawn; it is a label for screen readers

function depthOf(element: Element | null, depth = 0): number {
  if (!element || depth >= 61) return depth;
  return Math.max(depth, ...childrenOf(element).map((child) => depthOf(child, depth + 1)));
}
