// The voice studio: the owner creates voices of their own, and has them speak texts.
import './voice-studio.css';
import { append, h, screen, type MakingContext } from '../kits/making/index.ts';
import { composer } from './composer.ts';
import { library } from './library.ts';
import { openStudio } from './studio.ts';
import { t, words as ownWords } from './words.ts';

function build(root: HTMLElement, ctx: MakingContext) {
  const studio = openStudio(ctx);
  const columns = h('.vo-columns');
  append(columns, library(studio), h('.vo-column', composer(studio, columns)));
  append(
    root,
    h(
      '.ck-studio.voice-studio',
      h('div', h('h2', t('w:voiceStudio.heading')), h('p.muted', t('w:voiceStudio.intro'))),
      columns,
    ),
  );
  void studio.load();
  ctx.whenOutdated(studio.load);
}

export const { words, mount } = screen({ words: ownWords, mount: build });
