// Creates concepts, the ideas for images: written by the platform's model from a brief, by the owner, or copied.
import { asList, asRecord, asText } from '../host/index.ts';
import { clampCount, newId, refusalOf } from '../kits/making/index.ts';
import { generateAll } from './images.ts';
import { adaptedPrompt, directionOf, ownPrompt } from './prompts.ts';
import type { Result } from './records.ts';
import type { Studio } from './studio.ts';
import { ANGLES, COST, DEFAULT_BLOCKS, MAX_BLOCKS, TARGETS } from './tables.ts';
import { t } from './words.ts';

const hasNoMood = ({ vibe, customVibe }: Studio['work']['form']) => vibe === 'other' && !customVibe.trim();

class TooFew extends Error {}

/** Has the platform's model write concepts for the brief. Each is added to the list as soon as it arrives. */
export async function generateBlocks(studio: Studio, thenImages: boolean) {
  const { work, routes, status } = studio;
  const { form } = work;
  if (studio.isBusy()) return;
  if (hasNoMood(form)) return studio.say('', t('cr_gr_vibe_missing'));
  if (!form.goal.trim()) return studio.say('', t('w:creativeGen.error.describeGoal'));

  const count = clampCount(form.count, MAX_BLOCKS, DEFAULT_BLOCKS);
  const progress = (status.concepts = { thenImages, done: 0, count, elapsed: 0 });
  studio.say('');
  const begun = Date.now();
  const earlier = [...work.blocks];
  const direction = directionOf(form);
  const { language } = form;
  let received: unknown[] = [];

  function show(blocks: unknown[]) {
    const set = blocks.slice(0, count).map((entry, at): Result => {
      const { angle, visualPrompt, visual_prompt, prompt } = asRecord(entry);
      return {
        id: `${begun}-${at}`,
        angle: asText(angle) || ANGLES[at] || '',
        visualPrompt: asText(visualPrompt) || asText(visual_prompt) || asText(prompt),
        direction,
        language,
      };
    });
    work.blocks = [...earlier, ...set];
    return set;
  }

  let set: Result[] | undefined;
  try {
    const answer = await ask();
    const final = asList(asRecord(answer).blocks);
    if (final.length) received = final;
    set = show(received);
    if (set.length < count) {
      set = undefined;
      throw new TooFew(t('w:creativeGen.error.notEnoughPrompts', { count }));
    }
    studio.takeUsage(answer);
    studio.say(
      `${t('w:creativeGen.notice.promptsGenerated', { count })} ${t('w:creativeGen.notice.creditUsed', { cost: COST })}${studio.creditSuffix(answer)}`,
    );
  } catch (failure) {
    const words =
      failure instanceof TooFew
        ? failure.message
        : studio.failureWords(failure, t('w:creativeGen.error.promptFailed'));
    Object.assign(status, { notice: '', error: words });
  }
  if (work.blocks.length > earlier.length) {
    studio.noteUsed(form.goal);
    studio.touch();
  }
  status.concepts = undefined;
  studio.paint();
  if (set && thenImages) await generateAll(studio, set);

  async function ask(): Promise<unknown> {
    let final: unknown;
    let broken: string | undefined;
    const stream = routes.conceptStream(form, count, (name, data) => {
      const event = asRecord(data);
      if (event.type === 'block') {
        received.push(event);
        Object.assign(progress, { done: received.length, elapsed: 0 });
        show(received);
      } else if (event.type === 'progress') {
        progress.done = Number(event.blocks ?? received.length) || 0;
        progress.elapsed = Number(event.elapsed) || 0;
      } else if (event.type === 'reset') {
        received = [];
        progress.done = 0;
        show(received);
      } else if (event.type === 'done' || (name === 'result' && Array.isArray(event.blocks))) final = event;
      else if (event.type === 'error')
        broken = asText(event.message) || t('w:creativeGen.error.promptFailed');
      studio.paint();
    });
    try {
      await stream.done;
    } catch (failure) {
      const isMissing = [404, 405].includes(refusalOf(failure).status);
      if (received.length || !isMissing) throw failure;
      return routes.concepts(form, count);
    }
    if (broken !== undefined) throw new TooFew(broken);
    return final;
  }
}

export function addOwnConcept(studio: Studio) {
  const { form, blocks } = studio.work;
  if (hasNoMood(form)) return studio.say('', t('cr_gr_vibe_missing'));
  if (studio.isBusy() || !form.goal.trim()) return;
  blocks.push({
    id: newId(),
    angle: t('cr_gr_my_concept'),
    visualPrompt: ownPrompt(form),
    direction: directionOf(form),
    language: form.language,
  });
  studio.noteUsed(form.goal);
  studio.touch();
  studio.paint();
}

/** Copies a concept. If `placement` is given, the copy shows the same picture in that placement's shape. */
export function duplicate(studio: Studio, concept: Result, placement = '') {
  const { form, blocks } = studio.work;
  const target = TARGETS.find(({ id }) => id === placement);
  const { visualPrompt = '', sourceImageUrl } = concept;
  blocks.push({
    id: newId(),
    angle: `${concept.angle ?? ''} · ${target?.label ?? t('cr_gr_copy')}`,
    visualPrompt: target ? adaptedPrompt(visualPrompt, target) : visualPrompt,
    sourceImageUrl: target ? concept.imageUrl : sourceImageUrl,
    direction: concept.direction ?? directionOf(form),
    language: concept.language || form.language,
  });
  studio.touch();
  studio.openTab('images');
  studio.paint();
}
