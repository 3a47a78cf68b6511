// Many images from one brief: the platform plans a prompt for each image, then the images are made three at a time.
import { readDataUrl } from '../../../shared/page-files.ts';
import { asList, asRecord, asText } from '../../host/index.ts';
import { clampCount, languageOf, newId, pickFiles, refusalOf } from '../../kits/making/index.ts';
import { directionOf, withDirection } from '../prompts.ts';
import { workThrough } from '../queue.ts';
import type { BulkReference, Result } from '../records.ts';
import { LARGEST_REFERENCE } from '../reference.ts';
import type { Studio } from '../studio.ts';
import { DEFAULT_BATCH, MAX_BATCH } from '../tables.ts';
import { t } from '../words.ts';

export const MAX_REFERENCES = 6;
const WIDTH = 3;
/** HTTP statuses that end a run, since each further image would be refused too. A 403 refuses only one image. */
const FATAL = [401, 402, 429];

export async function addReferences(studio: Studio) {
  const { work, status, routes } = studio;
  const files = await pickFiles('image/*', true);
  const room = MAX_REFERENCES - work.batch.references.length;
  if (!files.length) return;
  if (room <= 0) return studio.say('', t('cr_gr_refs_max', { count: MAX_REFERENCES }));
  status.isUploading = true;
  studio.say('');
  const taken: BulkReference[] = [];
  try {
    for (const file of files.slice(0, room)) {
      if (!file.type.startsWith('image/')) continue;
      if (file.size > LARGEST_REFERENCE) {
        status.error = t('cr_gr_ref_too_big', { name: file.name });
        continue;
      }
      const [dataUrl, assetId] = await Promise.all([readDataUrl(file), routes.keepReference(file)]);
      taken.push({ id: newId(), name: file.name, dataUrl, assetId });
    }
  } catch {
    status.error = t('ck_images_upload_failed');
  }
  status.isUploading = false;
  work.batch.references = [...work.batch.references, ...taken].slice(0, MAX_REFERENCES);
  studio.touch();
  studio.paint();
}

const lacksPicture = ({ work }: Studio) => work.batch.references.some(({ dataUrl }) => !dataUrl);

/** Makes one image of the run. Returns whether the run should go on. */
async function makeItem(studio: Studio, item: Result, references: string[], language: string) {
  const { routes, status } = studio;
  Object.assign(item, { status: 'running', error: '' });
  studio.paint();
  try {
    const answer = await routes.makeImage({
      prompt: item.prompt ?? '',
      source: { dataUrls: references },
      language,
      isQuiet: true,
    });
    const imageUrl = asText(asRecord(answer).url);
    studio.takeUsage(answer);
    if (!imageUrl) throw Object.assign(new Error(), { status: 502 });
    const generatedAt = new Date().toISOString();
    await studio.deliver(item.id, { imageUrl, imagePrompt: item.prompt ?? '', generatedAt });
    return true;
  } catch (failure) {
    const isFatal = FATAL.includes(refusalOf(failure).status);
    const error = studio.failureWords(failure, t('w:creativeGen.error.imageFailed'));
    Object.assign(item, { status: 'failed', error });
    if (isFatal) Object.assign(status, { notice: '', error });
    return !isFatal;
  }
}

export async function startRun(studio: Studio) {
  const { ctx, work, status, routes } = studio;
  const { form, batch } = work;
  if (studio.isBusy()) return;
  if (form.vibe === 'other' && !form.customVibe.trim()) return studio.say('', t('cr_gr_vibe_missing'));
  if (!batch.brief.trim()) return studio.say('', t('cr_gr_bulk_need_brief'));
  if (lacksPicture(studio)) return studio.say('', t('cr_gr_ref_unavailable'));

  const direction = directionOf(form);
  const language = languageOf(form.language);
  const references = batch.references.map(({ dataUrl }) => dataUrl);
  const count = clampCount(batch.count, MAX_BATCH, DEFAULT_BATCH);
  const run = (status.bulk = { label: '', done: 0, total: 0, isPlanning: true, isStopping: false });
  studio.say('');

  let items: Result[] = [];
  try {
    const answer = await routes.planBulk({
      brief: withDirection(batch.brief, direction),
      count,
      language: language.code,
      language_label: language.english,
      target: form.target,
      has_reference: references.length > 0,
      reference_type: form.referenceType,
    });
    studio.takeUsage(answer);
    const plan = asList(asRecord(answer).prompts).slice(0, count); // never more images than the button has promised
    run.label = new Date().toLocaleTimeString(ctx.lang, { hour: '2-digit', minute: '2-digit' });
    items = plan.flatMap((entry, at): Result[] => {
      const { angle, visualPrompt } = asRecord(entry);
      if (!asText(visualPrompt).trim()) return [];
      return [
        {
          id: newId(),
          angle: asText(angle) || t('cr_gr_bulk_idea', { index: at + 1 }),
          prompt: withDirection(asText(visualPrompt), direction),
          index: at + 1,
          total: plan.length,
          runLabel: run.label,
          language: language.code,
          status: 'waiting',
        },
      ];
    });
    if (!items.length) status.error = t(plan.length ? 'cr_gr_bulk_no_usable' : 'cr_gr_bulk_no_prompts');
  } catch (failure) {
    status.error = studio.failureWords(failure, t('cr_gr_bulk_plan_failed'));
  }
  if (!items.length || !ctx.alive) {
    status.bulk = undefined;
    return studio.paint();
  }

  batch.items = [...items, ...batch.items];
  Object.assign(run, { isPlanning: false, total: items.length });
  studio.noteUsed(batch.brief);
  studio.touch();
  studio.say(t('cr_gr_bulk_running_note', { count: items.length }));
  let isFatal = false;
  await workThrough(
    items,
    WIDTH,
    () => ctx.alive && !run.isStopping && !isFatal,
    async (item) => {
      if (!(await makeItem(studio, item, references, language.code))) isFatal = true;
      run.done++;
      studio.paint();
    },
  );
  for (const item of items) if (item.status === 'waiting') item.status = 'stopped';
  status.bulk = undefined;
  const failed = items.filter((item) => item.status === 'failed').length;
  const made = items.filter((item) => item.status === 'done').length;
  if (!isFatal)
    status.notice = [
      t('cr_gr_images_done', { count: made }),
      failed > 0 && t('cr_gr_bulk_summary_failed', { count: failed }),
      run.isStopping && t('cr_gr_bulk_summary_stopped'),
    ]
      .filter(Boolean)
      .join(' · ');
  studio.touch();
  studio.paint();
}

/** Makes a single image that has failed in a run, or that the run hasn't made. */
export async function retryItem(studio: Studio, item: Result) {
  const { work } = studio;
  if (studio.isBusy() || item.status === 'running') return;
  if (lacksPicture(studio)) return studio.say('', t('cr_gr_ref_unavailable'));
  const references = work.batch.references.map(({ dataUrl }) => dataUrl);
  await makeItem(studio, item, references, languageOf(work.form.language).code);
  studio.touch();
  studio.paint();
}
