// The slideshow maker, which isn't a screen: the studios load it with `import()` into an element of theirs.
import './slideshow.css';
import { append } from '../elements.ts';
import type { MakingContext } from '../context.ts';
import { outcomeLine } from '../told-line.ts';
import { briefView } from './brief-view.ts';
import { historyView } from './history-view.ts';
import { openMaker } from './maker.ts';
import { resultView } from './result-view.ts';
import { words } from './words.ts';

export async function mountSlideshows(box: HTMLElement, ctx: MakingContext) {
  await words.load();
  if (!ctx.alive) return;
  const maker = openMaker(ctx, box);
  const result = resultView(maker);
  box.classList.add('slideshows');
  const told = outcomeLine(
    ctx,
    () => ({ text: maker.state.error, isTrouble: true }),
    () => maker.say(''),
  );
  maker.onPaint(told.update);
  append(
    box,
    historyView(maker, () => result.scrollIntoView({ block: 'start' })),
    briefView(maker),
    told.node,
    result,
  );
  maker.comeBack();
  void maker.loadHistory();
}
