// What is changed on the slideshow that is shown: its texts, its pictures and its slides. One thing at a time, and each
// answer belongs to the slideshow that it was asked for, whichever is shown by then.
import { openOrder } from '../../../host/index.ts';
import type { Maker } from './maker.ts';
import type { Slide, Slideshow } from './records.ts';
import { failureWords } from './words.ts';

export type Editing = ReturnType<typeof editing>;

export function editing(maker: Maker) {
  const { routes } = maker;
  const { host } = maker.ctx;
  /** After a look elsewhere it is there again with the slideshow, whose pictures would be paid for twice else. */
  const state = host.begun('slideshow editing', {
    of: undefined as Slideshow | undefined,
    /** What is being done: "save", "all", "render", or the index of a slide. */
    busy: undefined as string | number | undefined,
    /** The text that is being edited. */
    open: undefined as { slide: Slide; text: string; subtext: string } | undefined,
    /** What the owner wants of the next text of a slide, by its index. */
    notes: new Map<number, string>(),
  });
  const order = openOrder<{ isSaved?: boolean } | void>(host, 'slideshow editing', {
    changed: maker.paint,
    done: (done) => void (done?.isSaved && maker.loadHistory()),
    failed(failure) {
      maker.state.error = failureWords(failure);
      if (!Object(failure).status) void maker.loadHistory(); // it may have been done all the same
    },
  });

  async function work(
    on: string | number,
    act: (show: Slideshow) => Promise<{ isSaved?: boolean } | void>,
    show = maker.state.show,
  ) {
    if (!show || order.isUnderWay()) return;
    state.busy = on;
    maker.say('');
    await order.place(() => act(show).finally(() => (state.busy = undefined)));
  }

  /** Also before anything is made of the text. */
  async function saveOpen(show: Slideshow) {
    const { open } = state;
    if (!open) return;
    show.slides = (await routes.writeSlide(show, open.slide, open.text, open.subtext)) ?? show.slides;
    if (state.open === open) state.open = undefined;
  }
  const replace = (show: Slideshow, changed: Slide) =>
    (show.slides = show.slides.map((one) => (one.index === changed.index ? changed : one)));

  const save = () => work('save', saveOpen);

  maker.onShow((show) => {
    if (state.of !== show) Object.assign(state, { of: show, open: undefined, notes: new Map() });
  });

  return {
    /** For reading. */
    state,
    save,
    /** What is open of another slide is saved first. */
    async openText(slide: Slide) {
      if (state.open) await save();
      if (state.open) return;
      state.open = { slide, text: slide.text, subtext: slide.subtext };
      maker.paint();
    },
    write: (text: string, subtext: string) =>
      void (state.open && Object.assign(state.open, { text, subtext })),
    closeText() {
      state.open = undefined;
      maker.paint();
    },
    wish: (slide: Slide, note: string) => void state.notes.set(slide.index, note),

    /** Of one slide, or of all. Answers whether it was done. */
    async improve(instruction: string, slide?: Slide): Promise<boolean> {
      let isDone = false;
      await work(slide?.index ?? 'all', async (show) => {
        await saveOpen(show);
        const { slides, caption } = await routes.improve(show, slide, instruction);
        show.slides = slides ?? show.slides;
        show.caption = caption || show.caption;
        isDone = true;
      });
      return isDone;
    },
    /** Makes the pictures of a script. */
    render: () =>
      work('render', async (show) => {
        await saveOpen(show);
        show.slides = await routes.render(show);
        show.isScript = false;
        return { isSaved: true };
      }),

    rewrite: (slide: Slide) =>
      work(slide.index, async (show) => {
        const { notes } = state;
        const note = notes.get(slide.index) ?? '';
        const { slide: changed, isSaved } = await routes.rewrite(show, maker.state.brief, slide, note);
        replace(show, changed);
        if (notes.get(slide.index) === note) notes.delete(slide.index); // the next wish may be there already
        return { isSaved };
      }),
    redraw: (slide: Slide) =>
      work(slide.index, async (show) => {
        const { slide: changed, isSaved } = await routes.redraw(show, maker.state.brief, slide);
        replace(show, changed);
        return { isSaved };
      }),
    /** Beside a slide of the slideshow that was shown, with its brief, when the owner was asked what it is to say. */
    insert(
      asked: Pick<Maker['state'], 'show' | 'brief'>,
      anchor: Slide,
      side: 'before' | 'after',
      note: string,
    ) {
      async function add(show: Slideshow) {
        const { slides, isSaved } = await routes.insert(show, asked.brief, anchor, side, note);
        show.slides = slides ?? show.slides;
        const at = anchor.index + (side === 'after' ? 1 : 0);
        if (maker.state.show === show)
          state.notes = new Map(
            [...state.notes].map(([index, wish]) => [index + (index < at ? 0 : 1), wish]),
          );
        return { isSaved };
      }
      return work(anchor.index, add, asked.show);
    },
  };
}
