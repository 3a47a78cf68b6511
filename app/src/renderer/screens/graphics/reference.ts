// The picture that images are made from: uploaded, or found on the owner's landing page, which also fills the brief.
import { readDataUrl } from '../../shared/page-files.ts';
import { asRecord, asText } from '../host/index.ts';
import { clampCount, languageOf, pickFiles } from '../kits/making/index.ts';
import type { Brief } from './records.ts';
import { sitePictures } from './routes.ts';
import type { Studio } from './studio.ts';
import { COST, MAX_BLOCKS, REFERENCE_TYPES, TARGETS, VIBES } from './tables.ts';
import { t } from './words.ts';
import { noReference } from './workspace.ts';

export const LARGEST_REFERENCE = 8 * 1024 * 1024;

export async function attachReference(studio: Studio) {
  const { work, status, routes } = studio;
  const file = await pickFiles('image/*');
  if (!file) return;
  if (!file.type.startsWith('image/')) return studio.say('', t('w:creativeGen.error.imageOnly'));
  if (file.size > LARGEST_REFERENCE) return studio.say('', t('w:creativeGen.error.imageTooLarge'));
  status.isUploading = true;
  studio.say('');
  try {
    const [dataUrl, assetId] = await Promise.all([readDataUrl(file), routes.keepReference(file)]);
    work.reference = { assetId, url: '', name: file.name, dataUrl };
    studio.touch();
    status.notice = t('w:creativeGen.notice.referenceReady');
  } catch {
    status.error = t('cr_gr_ref_upload_failed');
  }
  status.isUploading = false;
  studio.paint();
}

export function useAsReference(studio: Studio, url: string, notice: string) {
  studio.work.reference = { ...noReference(), url };
  studio.touch();
  studio.say(notice);
}

export function removeReference(studio: Studio) {
  studio.work.reference = noReference();
  studio.touch();
  studio.paint();
}

export function typeLandingUrl(studio: Studio, url: string) {
  const { work, status } = studio;
  status.landing = { url, source: undefined, images: [] };
  studio.keepBriefs();
  if (work.reference.url) removeReference(studio);
  else studio.paint();
}

export async function analyzeLanding(studio: Studio) {
  const { work, status, routes } = studio;
  const url = status.landing.url.trim();
  if (studio.isBusy()) return;
  if (!url) return studio.say('', t('w:creativeGen.error.addLandingUrl'));
  status.isAnalyzing = true;
  status.landing.images = [];
  studio.say('');
  const before = { ...work.form };
  try {
    const answer = await routes.analyze(url);
    const { analysis, final_url, url: read_url, title } = asRecord(answer);
    const images = sitePictures(answer);
    const address = asText(final_url) || asText(read_url) || url;
    // what the owner has changed during the analysis stays
    const isAsBefore = (key: string) => Reflect.get(work.form, key) === Reflect.get(before, key);
    const filled = Object.entries(filledBrief(before, analysis)).filter(([key]) => isAsBefore(key));
    Object.assign(work.form, Object.fromEntries(filled));
    status.landing = {
      url: address,
      source: { title: asText(title) || address, summary: asText(asRecord(analysis).summary) },
      images,
    };
    const { assetId, url: known } = work.reference;
    const first = images.find(({ recommended }) => recommended) ?? images[0];
    if (!assetId && !known && first) work.reference = { ...noReference(), url: first.url };
    studio.takeUsage(answer);
    studio.touch();
    status.notice = [
      t('w:creativeGen.notice.landingAnalyzed', { source: asText(title) || address }),
      images.length > 0 && t('w:creativeGen.notice.imagesLoaded', { count: images.length }),
      t('w:creativeGen.notice.creditUsed', { cost: COST }) + studio.creditSuffix(answer),
    ]
      .filter(Boolean)
      .join(' ');
  } catch (failure) {
    status.error = studio.failureWords(failure, t('w:creativeGen.error.landingFailed'));
  }
  status.isAnalyzing = false;
  studio.paint();
}

/**
 * The brief as a web page's analysis suggests it. Fields that the analysis lacks stay as they are, except for the
 * language, which becomes English.
 */
function filledBrief(form: Brief, analysis: unknown): Partial<Brief> {
  const found = asRecord(analysis);
  return {
    goal: [asText(found.goal) || form.goal, asText(found.example)].filter(Boolean).join('\n\n'),
    count: clampCount(found.count ?? form.count, MAX_BLOCKS, form.count),
    language: languageOf(asText(found.language)).code,
    target: chosen(TARGETS, found.target, form.target),
    referenceType: chosen(REFERENCE_TYPES, found.referenceType, form.referenceType),
    vibe: chosen(VIBES, found.vibe, form.vibe),
    example: '',
  };
}

/** Finds a choice by its id or its label, since a model may name either. */
function chosen(list: readonly { id: string; label: string }[], named: unknown, current: string) {
  const name = asText(named).trim().toLowerCase();
  const asId = name.replace(/[-\s]+/g, '_');
  return (
    list.find(({ id, label }) => id === name || id === asId || label.toLowerCase() === name)?.id ?? current
  );
}
