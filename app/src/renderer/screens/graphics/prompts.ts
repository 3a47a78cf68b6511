// The prompts for the models, which are always in English.
import { languageOf } from '../kits/making/languages.ts';
import type { Brief, Direction, Result } from './records.ts';
import { referenceTypeOf, targetOf, vibeOf, type Target } from './tables.ts';

/** The parts that are not empty, with a blank line between them. */
export const joined = (...parts: string[]) =>
  parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join('\n\n');

export const directionOf = ({ vibe, customVibe }: Brief): Direction => ({
  vibe: vibeOf(vibe, customVibe).description,
});

export function creativeDirection({ vibe = '' }: Direction): string {
  const mood = vibe.trim();
  return mood && `Creative direction (apply consistently):\nMood and tone: ${mood}`;
}

export const withDirection = (prompt: string, direction: Direction) =>
  joined(prompt, creativeDirection(direction));

export function imagePrompt(concept: Result, form: Brief): string {
  const { promptLead } = referenceTypeOf(form.referenceType);
  const usual = `${promptLead} in a strong campaign creative that communicates ${form.goal.trim()}. ${targetOf(form.target).direction} Visible image text must be in ${languageOf(form.language).english}.`;
  return withDirection(concept.visualPrompt?.trim() || usual, concept.direction ?? directionOf(form));
}

export const correctionPrompt = (concept: Result, form: Brief) =>
  [
    'Create a corrected version of this generated campaign image.',
    'Keep the same placement, reference identity, campaign goal, and overall creative intent.',
    'Apply only these user notes:',
    concept.revisionNotes?.trim() ?? '',
    'Original image prompt:',
    (concept.imagePrompt || imagePrompt(concept, form)).trim(),
    `The final image must use ${languageOf(concept.language || form.language).english} for all visible text.`,
  ].join('\n');

/** The prompt for the same picture in another placement. */
export const adaptedPrompt = (visualPrompt: string, { label, ratio, direction }: Target) =>
  `${visualPrompt}\nRecompose this reference image for ${label}, aspect ratio ${ratio}. ${direction} Preserve the brand and subject, adjust the layout without stretching.`;

/** The prompt for a concept that the owner adds without the platform's model. */
export function ownPrompt({ goal, target }: Brief): string {
  const { ratio, direction } = targetOf(target);
  return `${goal.trim()}\nFormat: ${ratio}. ${direction}`;
}
