import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { openLibraries } from './libraries.ts';

export function open({ shared }: Ground) {
  const { empty } = shared(openLibraries);
  const section = () => html`
    <h2>Shared libraries</h2>
    <form method="post" action="/control/empty-libraries">
      Public apps, ideas and tenders <button>Empty them</button>
    </form>
  `;
  return {
    routes: { 'POST /control/empty-libraries': onPress(empty) },
    controls: { empty },
    section,
  } satisfies Area;
}
