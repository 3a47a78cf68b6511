// Changes the shown slideshow: its texts, pictures and slides. One change at a time. Each answer goes to the slideshow
// for which it was requested, even if another slideshow is shown by then.
import { route } from '../../../../../shared/platform-path.ts';
import { saveOver } from '../../../../controls/save-over.ts';
import { copiesIn, openCopy } from '../../../../controls/working-copy.ts';
import { openOrder } from '../../../host/index.ts';
import type { Maker } from './maker.ts';
import type { Slide, Slideshow } from './records.ts';
import { failureWords, t } from './words.ts';

export type Editing = ReturnType<typeof editing>;

/** The owner's unsaved text and instructions for one slideshow, as they are stored on the disk. */
interface Begun {
  open?: { index: number; text: string; subtext: string };
  notes: [number, string][];
  asks: [number, string][];
}

/** Stands for all slides where a slide's index is expected. The first slide has the index 1. */
const ALL = 0;
/** Slideshows that the platform has changed without saving the change: its saved slides are older than those shown. */
const unsaved = new WeakSet<Slideshow>();

/** Finds a slide in a newer list, in which other slides may have been inserted before it. */
const sameSlide = ({ index, text, subtext }: Slide, all: Slide[]): Slide => {
  const isSame = (one: Slide) => one.text === text && one.subtext === subtext;
  const there = all.find((one) => one.index === index);
  const found = there && isSame(there) ? there : (all.find(isSame) ?? there);
  if (!found) throw Object.assign(new Error('slide not found'), { status: 404 });
  return found;
};

export function editing(maker: Maker) {
  const { routes } = maker;
  const { host } = maker.ctx;
  /** Kept after the screen was left, so that the owner doesn't order the same pictures again and pay twice. */
  const state = host.begun('slideshow editing', {
    of: undefined as Slideshow | undefined,
    /**
     * What is being done: "save" saves the open text, "all" changes all texts, "render" makes the pictures. A number is
     * the index of the slide that is being changed, or beside which a new one is made.
     */
    busy: undefined as string | number | undefined,
    /** The text that is being edited. */
    open: undefined as { slide: Slide; text: string; subtext: string } | undefined,
    /** The owner's wishes for the next version of a slide, by the slide's index. */
    notes: new Map<number, string>(),
    /** Instructions for changing texts before the pictures are made, by slide index or `ALL`. */
    asks: new Map<number, string>(),
  });
  const kept = copiesIn<Begun>(
    (id) => host.copyOf('slides', id, route`/api/creative-generator/slideshow-history/${id}`),
    host.onLeave,
  );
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
      open: slide && { slide, text: open.text, subtext: open.subtext },
      notes: new Map(notes),
      asks: new Map(asks),
    };
  }
  const order = openOrder<{ isSaved?: boolean } | void>(host, 'slideshow editing', {
    changed: maker.paint,
    done: (done) => void (done?.isSaved && maker.loadHistory()),
    failed(failure) {
      maker.state.error = failureWords(failure);
      if (!Object(failure).status) void maker.loadHistory(); // no answer came, so the change may have been made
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
    const done = async () => {
      // a paid change must be based on the slides that the owner sees
      if (on === 'save' || !show.historyId || unsaved.has(show) || (await maker.isAsSeen(show)))
        return act(show);
      maker.say(t('seen_changed'));
    };
    await order.place(() =>
      done().finally(() => {
        state.busy = undefined;
        keep();
      }),
    );
  }

  /** Saves the text that the owner is editing. Call this before making anything from it. False if it wasn't saved. */
  async function saveOpen(show: Slideshow): Promise<boolean> {
    const { open } = state;
    if (!open) return true;
    const textsOf = ({ text, subtext }: Pick<Slide, 'text' | 'subtext'>) => ({ text, subtext });
    const place = {
      ...host.copyOf(
        'slides',
        `${show.historyId}/text`,
        route`/api/creative-generator/slideshow-history/${show.historyId}`,
      ),
      isRecord: false,
    };
    const copy = openCopy(place, textsOf(open.slide));
    copy.change(textsOf(open));
    let { slide } = open;
    try {
      const saved = await saveOver(copy, {
        async read() {
          slide = sameSlide(slide, (await routes.historyItem(show.historyId)).slides);
          return textsOf(slide);
        },
        write: ({ text, subtext }) => routes.writeSlide(show, slide, text, subtext),
        nameOf: (field) => t(field === 'text' ? 'cr_gr_sx_text' : 'cr_gr_sx_subtext'),
        signal: host.signal,
      });
      if (!saved) return false;
      show.slides = saved.saved ?? show.slides;
    } finally {
      copy.end(); // this copy only served the save: the unsaved text stays in `kept`
      copy.leave();
    }
    if (state.open === open) state.open = undefined;
    return true;
  }
  function replace(show: Slideshow, changed: Slide, isSaved: boolean) {
    show.slides = show.slides.map((one) => (one.index === changed.index ? changed : one));
    if (!isSaved) unsaved.add(show);
  }

  const save = () => work('save', async (show) => void (await saveOpen(show)));

  maker.onShow((show) => {
    if (state.of !== show) Object.assign(state, begunOn(show));
  });

  return {
    /** Callers must only read the state. */
    state,
    save,
    /** Opens the text of a slide for editing. The open text of another slide is saved first. */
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

    /** Changes the texts of one slide, or of all slides. Returns whether the texts were changed. */
    async improve(instruction: string, slide?: Slide): Promise<boolean> {
      let isDone = false;
      await work(slide?.index ?? 'all', async (show) => {
        if (!(await saveOpen(show))) return;
        const { slides, caption } = await routes.improve(show, slide, instruction);
        show.slides = slides ?? show.slides;
        show.caption = caption || show.caption;
        isDone = true;
      });
      return isDone;
    },
    /** Makes the pictures of a slideshow that has only texts. */
    render: () =>
      work('render', async (show) => {
        if (!(await saveOpen(show))) return;
        show.slides = await routes.render(show);
        show.isScript = false;
        return { isSaved: true };
      }),

    rewrite(slide: Slide) {
      const note = state.notes.get(slide.index) ?? '';
      return work(slide.index, async (show) => {
        const { notes } = state;
        const { slide: changed, isSaved } = await routes.rewrite(show, maker.state.brief, slide, note);
        replace(show, changed, isSaved);
        if (notes.get(slide.index) === note) notes.delete(slide.index); // else the owner has written the next wish
        return { isSaved };
      });
    },
    redraw: (slide: Slide) =>
      work(slide.index, async (show) => {
        const { slide: changed, isSaved } = await routes.redraw(show, maker.state.brief, slide);
        replace(show, changed, isSaved);
        return { isSaved };
      }),
    /**
     * Inserts a slide beside `anchor`, and returns whether it did. `asked` has the slideshow and the brief that the
     * owner saw when they were asked about the new slide.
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
        if (!isSaved) unsaved.add(show);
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
