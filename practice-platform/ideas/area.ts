// The library of app ideas, and new ideas on request. The new ones aren't stored.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Ground } from '../ground.ts';
import { openLibraries } from '../libraries/libraries.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, limitOf, Refusal, type Routes } from '../server/routes.ts';
import { ideaFor, libraryIdea, type Language } from './ready-ideas.ts';

const THINKING_MS = 900;

const firstIdeas = (length: number) => Array.from({ length }, (_, at) => libraryIdea(at));
const spoken = (language: unknown): Language => (language === 'he' ? 'he' : 'en');

export function open({ accounts: { accountOf, languageOf }, shared }: Ground) {
  const library = shared(openLibraries).library(firstIdeas(150));

  const controls = { holdIdeas: (count: number) => void library.splice(0, Infinity, ...firstIdeas(count)) };

  const routes: Routes = {
    'GET /api/ideas': (call) => {
      const language = spoken(languageOf(accountOf(call)));
      const wanted = call.query.get('category');
      const offset = Number(call.query.get('offset'));
      const ideas = library
        .map((idea) => idea(language))
        .filter(({ category }) => !wanted || category === wanted);
      return { body: { ideas: ideas.slice(offset, offset + limitOf(call, 60)) } };
    },
    'POST /api/ideas/generate-by-direction': async (call) => {
      accountOf(call);
      const { body } = call;
      const direction = asText(body.direction);
      if (!direction) throw new Refusal(422, 'A direction is needed.');
      await pause(THINKING_MS, undefined, { ref: false });
      if (!/\p{L}/u.test(direction)) return { body: { ideas: [], error: 'Nothing came of this direction' } };
      const ideas = Array.from({ length: Math.min(Number(body.count) || 10, 20) }, (_, at) =>
        ideaFor(`idea-${randomUUID()}`, at * 2, direction, spoken(body.language)),
      );
      return { body: { ideas } };
    },
    'POST /control/ideas': onPress(({ count }) => controls.holdIdeas(Number(count))),
  };

  const section = () => html`
    <h2>Ideas</h2>
    <form method="post" action="/control/ideas">
      The library holds ${String(library.length)}.
      <button name="count" value="150">150 ideas</button>
      <button name="count" value="1000">1,000 ideas</button>
    </form>
  `;

  return { routes, controls, section } satisfies Area;
}
