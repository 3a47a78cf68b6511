import { route } from '../../../shared/platform-path.ts';
import { asList, asRecord, type ScreenContext } from '../host/index.ts';
import { PAGE } from './held-ideas.ts';
import { readIdea, type Category } from './ideas.ts';
import { t } from './words.ts';

const GENERATED = 10;

export function ideaRoutes({ api, get, lang }: ScreenContext) {
  const ideasIn = (answer: unknown) => asList(asRecord(answer).ideas).map((idea) => readIdea(idea, lang));
  return {
    page: async (offset: number, category?: Category) =>
      ideasIn(await get(route`/api/ideas?limit=${PAGE}&offset=${offset}&category=${category}`)),
    async generate(direction: string) {
      const wish = { direction, count: GENERATED, language: lang === 'he' ? 'he' : 'en' };
      const answer = await api('ASK', '/api/ideas/generate-by-direction', wish);
      const ideas = ideasIn(answer);
      if (!ideas.length && asRecord(answer).error) throw new Error(t('generate_failed'));
      return ideas;
    },
  };
}
