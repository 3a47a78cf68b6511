// Makes images for concepts: a single image, a corrected one, or many in a queue.
import { joined } from '../../words/figures.ts';
import { asRecord, asText } from '../host/index.ts';
import { correctionPrompt, imagePrompt } from './prompts.ts';
import { workThrough } from './queue.ts';
import type { Result } from './records.ts';
import type { Studio } from './studio.ts';
import { COST } from './tables.ts';
import { t } from './words.ts';

interface Wanted {
  prompt?: string;
  /** The image to start from, instead of the studio's reference picture. */
  from?: string;
  isQuiet?: boolean;
  isCorrection?: boolean;
}

/** HTTP statuses that end a queue of images. A bulk run goes on after a 403, see `bulk/run.ts`. */
const FATAL = [401, 402, 403, 429];

class OwnWords extends Error {}

/** A picture on the platform is sent as data, since its address works only within the owner's session. */
async function sourceOf({ ctx, work: { reference } }: Studio, from = '') {
  const url = from || (reference.assetId ? '' : reference.url);
  if (!from && reference.dataUrl) return { dataUrl: reference.dataUrl };
  if (!from && reference.assetId) throw new OwnWords(t('cr_gr_ref_unavailable'));
  const path = ctx.ownPath(url);
  if (!path) return { url };
  const dataUrl = await ctx.picture(path, 'image/png').catch(() => '');
  if (!dataUrl) throw new OwnWords(t('cr_gr_ref_load_failed'));
  return { dataUrl };
}

/** Returns whether an image was made. `isFatal` means that the next request would fail in the same way. */
async function requestImage(studio: Studio, { id }: Result, wanted: Wanted = {}) {
  const { work, routes, status } = studio;
  const result = studio.resultWith(id);
  if (!result) return { ok: false, isFatal: false };
  const prompt = (wanted.prompt ?? imagePrompt(result, work.form)).trim();
  const from = wanted.from || result.sourceImageUrl;
  result.error = '';
  try {
    const source = await sourceOf(studio, from);
    const answer = await routes.makeImage({
      prompt,
      source,
      language: result.language || work.form.language,
      isQuiet: !!wanted.isQuiet,
    });
    const imageUrl = asText(asRecord(answer).url);
    if (!imageUrl) throw new OwnWords(t('w:creativeGen.error.noImageUrl'));
    studio.takeUsage(answer);
    const generatedAt = new Date().toISOString();
    await studio.deliver(id, { imageUrl, imagePrompt: prompt, generatedAt }, wanted.isCorrection);
    if (!wanted.isQuiet)
      studio.say(
        `${t('w:creativeGen.notice.imageGenerated')} ${t('w:creativeGen.notice.creditUsed', { cost: COST })}${studio.creditSuffix(answer)}`,
      );
    return { ok: true, isFatal: false };
  } catch (failure) {
    const isOwn = failure instanceof OwnWords;
    result.error = isOwn
      ? failure.message
      : studio.failureWords(failure, t('w:creativeGen.error.imageFailed'));
    Object.assign(status, { notice: '', error: result.error });
    return { ok: false, isFatal: !isOwn && FATAL.includes(Object(failure).status) };
  }
}

async function makeOne(studio: Studio, result: Result, wanted: Wanted) {
  if (studio.isBusy()) return;
  studio.say('');
  await studio.images.place(async () => void (await requestImage(studio, result, wanted)), result.id);
}

/** Makes the first image of a concept, or a variation of its present image. */
export const generateOne = (studio: Studio, concept: Result) =>
  makeOne(studio, concept, { from: concept.imageUrl });

export function revise(studio: Studio, concept: Result) {
  if (studio.isBusy()) return;
  if (concept.revisionNotes?.trim())
    return makeOne(studio, concept, {
      prompt: correctionPrompt(concept, studio.work.form),
      from: concept.imageUrl,
      isCorrection: true,
    });
  concept.error = t('w:creativeGen.error.addNotes');
  studio.paint();
}

/** Makes an image for each concept. A refusal that the next request would get too ends the queue. */
export async function generateAll(studio: Studio, concepts: Result[]) {
  const { ctx, status } = studio;
  if (studio.isBusy()) return;
  if (!concepts.length) return studio.say('', t('w:creativeGen.error.addImagePrompt'));
  const queue = (status.queue = { done: 0, total: concepts.length, isStopping: false });
  let made = 0;
  let isHalted = false;
  studio.say('');
  await workThrough(
    concepts,
    Math.min(2, status.width),
    () => ctx.alive && !isHalted && !queue.isStopping,
    (concept) =>
      studio.images.place(async () => {
        const { ok, isFatal } = await requestImage(studio, concept, { isQuiet: true });
        made += Number(ok);
        isHalted ||= isFatal;
        queue.done++;
      }, concept.id),
  );
  status.queue = undefined;
  const failed = queue.done - made;
  if (!made && status.error) return studio.paint();
  const summary = failed
    ? t('cr_gr_images_done_failed', { count: made, failed })
    : t('cr_gr_images_done', { count: made });
  // shown as an error, so that the owner is offered ways out, such as buying credits
  if (isHalted) studio.say('', joined(summary, status.error));
  else studio.say(summary);
}
