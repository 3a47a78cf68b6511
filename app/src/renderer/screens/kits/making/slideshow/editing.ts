// What is changed on the slideshow that is shown: its texts, its pictures and its slides. One thing at a time, and each
// answer belongs to the slideshow that it was asked for, whichever is shown by then.
import { copiesIn } from '../../../../controls/working-copy.ts';
import { openOrder } from '../../../host/index.ts';
import type { Maker } from './maker.ts';
import type { Slide, Slideshow } from './records.ts';
import { failureWords } from './words.ts';

export type Editing = ReturnType<typeof editing>;

/** Of one slideshow, as it is kept on the disk. */
interface Begun {
  open?: { index: number; text: string; subtext: string };
  notes: [number, string][];
  asks: [number, string][];
}

/** In the place of a slide's index. */
const ALL = 0;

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
    /** How the texts of a script are to be changed: of one slide, or of all. */
    asks: new Map<number, string>(),
  });
  const kept = copiesIn<Begun>((id) => host.copyOf('slides', id), host.onLeave);
  function keep() {
    const id = state.of?.historyId;
    if (!id) return;
    const { open, notes, asks } = state;
    const written = (all: Map<number, string>) => [...all].filter(([, text]) => text.trim());
    const begun: Begun = { notes: written(notes), asks: written(asks) };
    if (open) begun.open = { index: open.slide.index, text: open.text, subtext: open.subtext };
    if (open || begun.notes.length || begun.asks.length) kept.set(id, begun);
    else kept.delete(id);
  }
  function begunOn(show: Slideshow): Partial<typeof state> {
    const { open, notes, asks } = kept.get(show.historyId) ?? { notes: [], asks: [] };
    const slide = open && show.slides.find(({ index }) => index === open.index);
    return {
      of: show,
      open: slide && { slide, text: open!.text, subtext: open!.subtext },
      notes: new Map(notes),
      asks: new Map(asks),
    };
  }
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
    await order.place(() =>
      act(show).finally(() => {
        state.busy = undefined;
        keep();
      }),
    );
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
    if (state.of !== show) Object.assign(state, begunOn(show));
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
    write(text: string, subtext: string) {
      if (state.open) Object.assign(state.open, { text, subtext });
      keep();
    },
    closeText() {
      state.open = undefined;
      keep();
      maker.paint();
    },
    wish(slide: Slide, note: string) {
      state.notes.set(slide.index, note);
      keep();
    },
    asked: (slide?: Slide) => state.asks.get(slide?.index ?? ALL) ?? '',
    ask(text: string, slide?: Slide) {
      state.asks.set(slide?.index ?? ALL, text);
      keep();
    },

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
    /**
     * Beside a slide of the slideshow that was shown, with its brief, when the owner was asked what it is to say. Answers
     * whether it was done.
     */
    async insert(
      asked: Pick<Maker['state'], 'show' | 'brief'>,
      anchor: Slide,
      side: 'before' | 'after',
      note: string,
    ): Promise<boolean> {
      let isDone = false;
      async function add(show: Slideshow) {
        const { slides, isSaved } = await routes.insert(show, asked.brief, anchor, side, note);
        show.slides = slides ?? show.slides;
        const at = anchor.index + (side === 'after' ? 1 : 0);
        if (maker.state.show === show)
          state.notes = new Map(
            [...state.notes].map(([index, wish]) => [index + (index < at ? 0 : 1), wish]),
          );
        isDone = true;
        return { isSaved };
      }
      await work(anchor.index, add, asked.show);
      return isDone;
    },
  };
}
