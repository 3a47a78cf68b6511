// The bakery's earlier work in the graphics studio: concepts with versions and favorites, and a small bulk run, which
// made several images from one brief.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import type { Drawing } from '../media/drawn-pictures.ts';
import { conceptsFor } from './scripted-model.ts';

const day = (days: number, minutes = 0) =>
  new Date(Date.now() - days * DAY_MS + minutes * 60_000).toISOString();

export function readyWork(addPicture: (drawing: Drawing) => string) {
  const request = {
    count: 7,
    language: 'en',
    target_ratio: '4:5',
    target_direction: 'Scroll-stopping first carousel slide, clean design.',
  };
  const blocks = conceptsFor(request).map(({ angle, visualPrompt }, at) => {
    const headline = /“(.+)”/.exec(visualPrompt)?.[1] ?? angle;
    const versions = Array.from({ length: [2, 1, 3, 1, 1, 2, 0][at] ?? 1 }, (_, version) => ({
      imageUrl: addPicture({ ratio: '4:5', headline, seed: at * 3 + version }),
      imagePrompt: visualPrompt,
      generatedAt: day(3, at * 4 + version),
    }));
    return {
      id: `ready-${at}`,
      angle,
      visualPrompt,
      ...versions.at(-1),
      favorite: at === 1 || at === 2,
      direction: { vibe: 'Personal, close and kind, in soft natural light.' },
      language: 'en',
      versions,
      ...(versions.length && { activeVersion: versions.length - 1 }),
    };
  });
  const items = ['Rye loaf', 'Challah', 'Olive bread', 'Sesame bagels'].map((name, at) => ({
    id: `ready-bulk-${at}`,
    angle: name,
    prompt: `${name} on a wooden board, with the words “${name}, baked today”. Format: 1:1`,
    imageUrl: addPicture({ ratio: '1:1', headline: `${name}, baked today`, seed: at + 2 }),
    generatedAt: day(8, at),
    index: at + 1,
    total: 4,
    runLabel: '1',
    language: 'en',
    status: 'done',
  }));
  return {
    form: {
      goal: 'Get the neighborhood to order their weekend bread by Thursday evening',
      count: 4,
      language: 'en',
      target: 'instagram_carousel',
      referenceType: 'product',
      vibe: 'warm',
      customVibe: '',
      example: '',
    },
    blocks,
    reference: { assetId: '', url: '', name: '' },
    batch: { brief: 'One image for each bread of the week', count: 4, items, references: [] },
  };
}
