// Slideshows as the platform keeps them, and the brief: all that the owner has entered to have a slideshow made.
import { asList, asNumber, asRecord, asText, listIn, textList, texts } from '../../../host/index.ts';
import { windowLanguage } from '../languages.ts';

export interface Photo {
  id: string;
  src: string;
  name: string;
  text: string;
  subtext: string;
}

export interface Brief {
  goal: string;
  countMode: string;
  slideCount: number;
  visualStyle: string;
  contentStyle: string;
  xWays: string;
  device: string;
  topic: string;
  ctaUrl: string;
  ctaPlatforms: string[];
  ctaImage: string;
  ctaImageName: string;
  withGraphics: boolean;
  salesBridge: boolean;
  researchKind: string;
  promotionMode: string;
  researchTopic: string;
  featured: string;
  textAlign: string;
  authentic: boolean;
  textStyle: string;
  accent: string;
  collection: string;
  voiceSpec: string;
  voiceSpecName: string;
  template: string;
  outputFormat: string;
  photos: Photo[];
  aiWritesText: boolean;
  language: string;
}

export const newBrief = (): Brief => ({
  goal: '',
  countMode: 'random',
  slideCount: 6,
  visualStyle: 'bold_gradient',
  contentStyle: 'storytelling',
  xWays: 'auto',
  device: 'auto',
  topic: '',
  ctaUrl: '',
  ctaPlatforms: [],
  ctaImage: '',
  ctaImageName: '',
  withGraphics: true,
  salesBridge: false,
  researchKind: 'tools',
  promotionMode: 'editorial',
  researchTopic: '',
  featured: '',
  textAlign: windowLanguage() === 'he' ? 'right' : 'center',
  authentic: false,
  textStyle: 'auto',
  accent: '#FE2C55',
  collection: '',
  voiceSpec: '',
  voiceSpecName: '',
  template: '',
  outputFormat: 'tiktok',
  photos: [],
  aiWritesText: true,
  language: windowLanguage(),
});

export interface Slide {
  /** The slide's number, counted from 1. */
  index: number;
  role: string;
  text: string;
  subtext: string;
  /** A description of the picture. */
  visual: string;
  /** Address of the picture. Empty until the picture is made, or if making it has failed. */
  url: string;
  /** The owner's photo from which the picture was made. */
  sourceImage: string;
}

export function readSlide(entry: unknown, at = 0): Slide {
  const { index, source_image } = asRecord(entry);
  return {
    index: asNumber(index) || at + 1,
    ...texts(entry, 'role', 'text', 'subtext', 'visual', 'url'),
    sourceImage: asText(source_image),
  };
}
/** Reads the slides in an answer. Returns undefined if the answer has no list. */
export const readSlides = (answer: unknown): Slide[] | undefined => {
  const { slides } = asRecord(answer);
  return Array.isArray(slides) ? slides.map(readSlide) : undefined;
};

interface Source {
  title: string;
  url: string;
  snippet: string;
}

export interface Slideshow {
  historyId: string;
  slides: Slide[];
  credits: number;
  cost?: { total: number; images: number; count: number; each: number; script: number };
  /** Whether the slideshow has only texts, so that no picture was made yet. */
  isScript: boolean;
  warnings: string[];
  unresolved: string[];
  concept: string;
  goal: string;
  designSystem: string;
  caption: string;
  hook: string;
  isRated: boolean;
  language: string;
  languageName: string;
  outputFormat: string;
  visualStyle: string;
  contentStyle: string;
  /** Whether the slides show images besides their texts. Missing in some answers. */
  withGraphics?: boolean;
  enhanced: boolean;
  textAlign: string;
  hasCharacter: boolean;
  ctaUrl: string;
  ctaPlatforms: string[];
  sources: Source[];
  researchedAt: string;
}

export function readSlideshow(answer: unknown): Slideshow {
  const told = asRecord(answer);
  const cost = told.cost ? asRecord(told.cost) : undefined;
  return {
    historyId: asText(told.history_id),
    slides: readSlides(told) ?? [],
    credits: asNumber(told.credit_cost),
    cost: cost && {
      total: asNumber(cost.total_usd),
      images: asNumber(cost.image_usd),
      count: asNumber(cost.images),
      each: asNumber(cost.per_image_usd),
      script: asNumber(cost.script_usd),
    },
    isScript: told.script_only === true,
    warnings: textList(told.copy_quality_warnings),
    unresolved: textList(told.copy_quality_unresolved),
    ...texts(told, 'concept', 'goal', 'language'),
    designSystem: asText(told.design_system),
    caption: asText(told.caption_full),
    hook: asText(told.caption_hook),
    isRated: asNumber(told.rating) > 0,
    languageName: asText(told.language_name),
    outputFormat: asText(told.output_format),
    visualStyle: asText(told.visual_style),
    contentStyle: asText(told.content_style),
    withGraphics: typeof told.with_graphics === 'boolean' ? told.with_graphics : undefined,
    enhanced: told.enhanced === true,
    textAlign: asText(told.text_align),
    hasCharacter: told.character_reference_used === true,
    ctaUrl: asText(told.cta_url),
    ctaPlatforms: textList(told.cta_platforms),
    sources: asList(told.research_sources).map((entry) => texts(entry, 'title', 'url', 'snippet')),
    researchedAt: asText(told.researched_at),
  };
}

/** One of the saved slideshows. */
export interface HistoryItem {
  id: string;
  goal: string;
  thumb: string;
  createdAt: string;
  isRated: boolean;
  slides: Slide[];
  /** The brief as it was saved. */
  saved: Record<string, unknown>;
  /** The same slideshow in the form in which it is shown. */
  slideshow: Slideshow;
}

export function readHistoryItem(entry: unknown): HistoryItem {
  const item = asRecord(entry);
  const saved = asRecord(item.params);
  const slides = readSlides(item) ?? [];
  const slideshow = readSlideshow({
    ...saved,
    ...item,
    goal: item.goal || saved.goal,
    credit_cost: saved.slide_count || slides.length,
    language_name: saved.language_label,
    output_format: saved.output_format || 'tiktok',
    history_id: item.id,
    script_only: false,
    cost: undefined,
    copy_quality_warnings: [],
    copy_quality_unresolved: [],
  });
  return {
    id: asText(item.id),
    goal: asText(item.goal),
    thumb: asText(item.thumb_url),
    createdAt: asText(item.created_at),
    isRated: asNumber(item.rating) > 0,
    slides,
    saved,
    slideshow,
  };
}

export function readHistoryPage(answer: unknown) {
  const { has_more, next_before_id } = asRecord(answer);
  return {
    items: listIn(answer, 'items').map(readHistoryItem),
    hasMore: has_more === true,
    next: asText(next_before_id),
  };
}
