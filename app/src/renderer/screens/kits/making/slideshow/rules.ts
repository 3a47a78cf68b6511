// The rules of a brief: which settings go together, what is sent, and how files and captions are named.
import { inOneLine } from '../../../../../shared/short-text.ts';
import { asNumber, asText, textList } from '../../../host/index.ts';
import { languageOf } from '../languages.ts';
import { newBrief, type Brief, type HistoryItem, type Photo, type Slide, type Slideshow } from './records.ts';
import { CONTENT_STYLES, NARRATIVE_DEVICES, VISUAL_STYLES, X_WAYS_SUBSTYLES } from './vocabulary.ts';

export const isStory = (style: string) => ['storybook_story', 'micro_story'].includes(style);
export const isResearched = (style: string) => style === 'web_researched';

/** The numbers of slides to choose from. The present number is always among them. */
export function slideCounts({ contentStyle, salesBridge, slideCount }: Brief): number[] {
  const [first, last] =
    contentStyle === 'micro_story'
      ? [10, 14]
      : contentStyle === 'storybook_story'
        ? [8, 12]
        : salesBridge
          ? [5, 8]
          : [4, 8];
  const usual = Array.from({ length: last - first + 1 }, (_, at) => first + at);
  return usual.includes(slideCount) ? usual : [...usual, slideCount].sort((one, other) => one - other);
}

/** The settings that change when the owner chooses a content style. */
export function withContentStyle(brief: Brief, contentStyle: string): Partial<Brief> {
  if (isResearched(contentStyle)) return { contentStyle, device: 'auto', salesBridge: false };
  if (!isStory(contentStyle)) return { contentStyle };
  const least = contentStyle === 'micro_story' ? 10 : 8;
  return {
    contentStyle,
    device: 'fictional_story',
    withGraphics: true,
    salesBridge: false,
    slideCount: brief.countMode === 'fixed' ? Math.max(least, brief.slideCount) : brief.slideCount,
  };
}

/** The settings that change with `salesBridge`: slides at the end that lead to the owner's offer. */
export const withSalesBridge = ({ countMode, slideCount }: Brief, salesBridge: boolean): Partial<Brief> => ({
  salesBridge,
  slideCount: salesBridge && countMode === 'fixed' && slideCount < 5 ? 6 : slideCount,
});

/** Chooses a random look and a random way to tell the story. */
export function variation(brief: Brief, random = Math.random): Partial<Brief> {
  const any = (list: readonly string[]) => list[Math.floor(random() * list.length)]!;
  const visualStyle = any(VISUAL_STYLES);
  const contentStyle = any(CONTENT_STYLES);
  const story = isStory(contentStyle);
  return {
    visualStyle,
    contentStyle,
    device: story ? 'fictional_story' : any(NARRATIVE_DEVICES),
    xWays: any(X_WAYS_SUBSTYLES),
    countMode: 'random',
    withGraphics: story || brief.withGraphics,
    salesBridge: !story && !isResearched(contentStyle) && brief.salesBridge,
  };
}

export interface GenerationMode {
  enhanced: boolean;
  scriptOnly: boolean;
}

export function generationRequest(brief: Brief, { enhanced, scriptOnly }: GenerationMode) {
  const { photos, aiWritesText } = brief;
  const language = languageOf(brief.language);
  const hasOwnTexts = !aiWritesText && photos.some(({ text }) => text.trim());
  return {
    goal: brief.goal.trim(),
    count_mode: brief.countMode,
    slide_count: brief.countMode === 'fixed' ? brief.slideCount : null,
    visual_style: brief.visualStyle,
    content_style: brief.contentStyle,
    x_ways_substyle: brief.xWays || 'auto',
    narrative_device: brief.device,
    narrative_topic: brief.topic.trim(),
    with_graphics: brief.withGraphics,
    sales_bridge: brief.salesBridge,
    research_kind: brief.researchKind || 'tools',
    promotion_mode: brief.promotionMode || 'editorial',
    research_topic: brief.researchTopic.trim(),
    featured_solution: brief.featured.trim(),
    enhanced,
    text_align: brief.textAlign || 'center',
    render_mode: 'auto',
    text_style: brief.textStyle || 'auto',
    accent_color: brief.accent,
    authentic_mode: brief.authentic,
    collection: brief.collection.trim(),
    voice_spec: brief.voiceSpec.trim(),
    template: brief.template,
    output_format: brief.outputFormat || 'tiktok',
    ...(photos.length > 0 && { slide_images: photos.map(({ src }) => src) }),
    ...(hasOwnTexts && { slide_texts: photos.map(({ text, subtext }) => ({ text, subtext })) }),
    script_only: scriptOnly,
    cta_url: brief.ctaUrl.trim(),
    cta_platforms: brief.ctaPlatforms,
    cta_image_data_url: brief.ctaImage,
    language: language.code,
    language_label: language.label,
  };
}

/** The brief from which a saved slideshow was made, without its call-to-action picture, which is loaded separately. */
export function restoredBrief({ id, saved, slides }: HistoryItem, present: Brief): Brief {
  const usual = newBrief();
  const text = (key: string, otherwise = '') => asText(saved[key]) || otherwise;
  const contentStyle = text('content_style', usual.contentStyle);
  const story = isStory(contentStyle);
  const salesBridge = saved.sales_bridge === true && !story;
  const hasOwnTexts = saved.slide_texts_provided === true;

  const photos = textList(saved.slide_images).map((src, at): Photo => {
    const slide = slides.find(({ sourceImage }) => sourceImage === src) ?? slides[at];
    const own = hasOwnTexts ? slide : undefined;
    return { id: `saved_${id}_${at}`, src, name: '', text: own?.text ?? '', subtext: own?.subtext ?? '' };
  });

  return {
    ...present,
    goal: text('goal'),
    countMode: text('count_mode', usual.countMode),
    slideCount: restoredCount(asNumber(saved.slide_count), contentStyle, salesBridge),
    visualStyle: text('visual_style', usual.visualStyle),
    contentStyle,
    xWays: text('x_ways_substyle', usual.xWays),
    device: story ? 'fictional_story' : text('narrative_device', usual.device),
    topic: text('narrative_topic'),
    withGraphics: story || saved.with_graphics !== false,
    salesBridge,
    researchKind: text('research_kind', usual.researchKind),
    promotionMode: text('promotion_mode', usual.promotionMode),
    researchTopic: text('research_topic'),
    featured: text('featured_solution'),
    authentic: saved.authentic_mode === true,
    textStyle: text('text_style', usual.textStyle),
    accent: text('accent_color', usual.accent),
    collection: text('collection'),
    voiceSpec: text('voice_spec'),
    voiceSpecName: '',
    template: text('template'),
    outputFormat: text('output_format', usual.outputFormat),
    ctaUrl: text('cta_url'),
    ctaPlatforms: textList(saved.cta_platforms),
    ctaImage: '',
    ctaImageName: '',
    language: text('language', 'en'),
    textAlign: text('text_align', present.textAlign),
    photos,
    aiWritesText: !hasOwnTexts,
  };
}

function restoredCount(count: number, style: string, salesBridge: boolean) {
  if (style === 'storybook_story') return Math.min(12, Math.max(8, count || 8));
  if (style === 'micro_story') return Math.min(14, Math.max(10, count || 10));
  return salesBridge && count < 5 ? 6 : count || 6;
}

/**
 * The texts, pictures and copied writing style that the owner has put into a brief, as one text by which two briefs are
 * compared. Choices from lists, such as the visual style, are left out.
 */
export const writtenIn = ({ photos, ...brief }: Brief): string =>
  JSON.stringify([
    ...[brief.goal, brief.topic, brief.researchTopic, brief.featured, brief.ctaUrl],
    ...[brief.ctaImage, brief.voiceSpec, ...photos.map(({ id, text }) => [id, text])],
  ]);

/** The file name of a slide, such as "01.jpg". The zeros keep the files in order when a system sorts by name. */
export function slideFile(position: number, total: number, address: string): string {
  const width = Math.max(2, String(total || 1).length);
  const ending = /\.([a-z\d]+)$/i.exec(address.split('?', 1)[0] ?? '')?.[1]?.toLowerCase() ?? '';
  const known = ['jpg', 'jpeg', 'png', 'webp'].includes(ending) ? ending : 'jpg';
  return `${String(position).padStart(width, '0')}.${known}`;
}

export function captionOf({ caption, hook, concept, goal, slides }: Slideshow, most = 2100): string {
  const full = caption.trim();
  if (full) return full.slice(0, most);
  const first = [hook, concept, goal, ...slides.map(({ text }) => text)].find((text) => text.trim()) ?? '';
  const line = inOneLine(first);
  if (line.length <= 90) return line;
  const head = line.slice(0, 91);
  const space = head.lastIndexOf(' ');
  return `${(space < 0 ? line.slice(0, 90) : head.slice(0, space)).replace(/[\s,.;:-]+$/, '')}…`;
}

/** When to post: empty to post at once, undefined for a time that is missing or less than a minute away. */
export function scheduleOf(isScheduled: boolean, at: string, now = Date.now()): string | undefined {
  if (!isScheduled) return '';
  const time = new Date(at).getTime();
  return time > now + 60_000 ? new Date(time).toISOString() : undefined;
}

/** Splits a text into a line for each sentence, as a slide shows it. */
export function linesOf(text: string): string[] {
  const lines = text
    .split(/(?<=[:.?!])\s+|\n/)
    .map((line) => line.trim())
    .filter(Boolean);
  return lines.length ? lines : [text];
}

export const picturesOf = (slides: Slide[]) => slides.filter(({ url }) => url);
