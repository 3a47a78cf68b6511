import { expect, test, vi } from 'vitest';
import { listeners } from '../../../../shared/listeners.ts';
import { lifeOf } from '../../../host/life.ts';
import { editing } from './editing.ts';
import type { Maker } from './maker.ts';
import { publishing, tikTokWay } from './publishing.ts';
import { newBrief, readSlideshow, type Brief, type Slide, type Slideshow } from './records.ts';

vi.stubGlobal('document', { documentElement: {} });

const showOf = (history_id: string) =>
  readSlideshow({
    history_id,
    slides: [
      { index: 1, text: 'One' },
      { index: 2, text: 'Two' },
    ],
  });

/** A slideshow maker with only what the tested modules use, and with routes that answer as given. */
function open(routes: object, memory = new Map<string, object>()) {
  const shown = listeners<Slideshow>();
  const visit = new AbortController();
  const begun = (key: string, first: object) => memory.get(key) ?? (memory.set(key, first), first);
  const ctx = {
    host: {
      ...{ toast: vi.fn(), toastFailure: vi.fn(), begun, ...lifeOf(visit.signal) },
      copyOf: (kind: string, id = '') => ({ id: `${kind}|${id}`, isRecord: !!id, name: () => kind }),
    },
    onLeave() {},
    get alive() {
      return !visit.signal.aborted;
    },
    openOutside: vi.fn(),
    every: vi.fn(() => () => {}),
    whenOutdated() {},
  };
  const state = { show: showOf('first'), brief: newBrief(), error: '' };
  const maker = {
    ...{ ctx, state, paint() {}, say() {}, loadHistory: vi.fn(), onShow: shown.add },
    routes: { historyItem: async () => state.show, ...routes },
    isAsSeen: async () => true,
  };
  function present(id: string) {
    state.show = showOf(id);
    shown.tell(state.show);
  }
  return { ctx, state, present, maker: maker as unknown as Maker, leave: () => visit.abort() };
}

test('the text being edited is saved before the pictures are made', async () => {
  const calls: string[] = [];
  const { maker, state } = open({
    writeSlide: async (_: Slideshow, { index }: { index: number }, text: string) =>
      void calls.push(`${index} ${text}`),
    render: async () => (calls.push('render'), state.show.slides),
  });
  const edits = editing(maker);
  const [one, two] = state.show.slides;
  await edits.openText(one!);
  edits.write('Uno', '');
  await edits.openText(two!);
  edits.write('Due', '');
  await edits.render();
  expect(calls).toEqual(['1 Uno', '2 Due', 'render']);
  expect([edits.state.open, state.show.isScript]).toEqual([undefined, false]);
});

test('a second click during an action does nothing, and a late answer changes only its own slideshow', async () => {
  let answer = (_: object) => {};
  const rewrite = vi.fn(() => new Promise<object>((told) => (answer = told)));
  const insert = vi.fn(async ({ slides }: Slideshow, _: Brief) => ({ slides: [...slides, slides[0]] }));
  const { maker, state, present } = open({ rewrite, insert });
  const edits = editing(maker);
  const first = state.show;
  const { brief } = state;
  const [slide] = first.slides;
  edits.wish(slide!, 'Shorter');
  const done = edits.rewrite(slide!);
  void edits.rewrite(slide!);
  present('second');
  edits.wish(slide!, 'Of the second');
  await vi.waitFor(() => expect(rewrite).toHaveBeenCalled());
  answer({ slide: { ...slide, text: 'Changed' } });
  await done;
  expect(rewrite).toHaveBeenCalledTimes(1);
  expect([first.slides[0]!.text, state.show.slides[0]!.text]).toEqual(['Changed', 'One']);
  expect(edits.state.notes.get(1)).toBe('Of the second');

  state.brief = newBrief(); // the brief of the second slideshow
  await edits.insert({ show: first, brief }, slide!, 'after', 'What to do next');
  expect([first.slides.length, state.show.slides.length]).toEqual([3, 2]);
  expect(insert.mock.calls[0]![1]).toBe(brief);
  expect(edits.state.notes.get(1)).toBe('Of the second');
});

test.each([
  [undefined, 'connect'],
  [{ connected: true }, 'reconnect'],
  [{ needs_reconnect: true }, 'reconnect'],
  [{ connected: true, can_upload: true }, 'draft'],
  [{ connected: true, can_upload: true, can_direct_post: true }, 'publish'],
])('a connection to TikTok like %o offers to %s', (connection, way) => {
  expect(tikTokWay(connection)).toEqual({ isUnavailable: false, way });
  expect(tikTokWay({ ...connection, enabled: false })).toEqual({ isUnavailable: true, way });
});

test('what became of a slideshow is told, also when another is shown by then', async () => {
  const answers = [{ ok: true, publish_id: 'p' }, { ok: true }];
  const { maker, ctx, state, present } = open({ publishTikTok: async () => answers.shift() });
  const publish = publishing(maker);
  await publish.publishTikTok(state.show);
  expect(publish.state.post?.status).toBe('pending');
  const refused = publish.publishTikTok(state.show);
  present('second');
  await refused;
  expect([publish.state.post, publish.tikTok.message]).toEqual([undefined, '']);
  expect(ctx.host.toastFailure).toHaveBeenCalledOnce();
});

test('a post on its way isn’t sent once more when the screen was left and opened again, and is told at its end', async () => {
  let answer = (_: object) => {};
  const publishInstagram = vi.fn(() => new Promise<object>((told) => (answer = told)));
  const memory = new Map<string, object>();
  const visit = () => {
    const opened = open({ publishInstagram }, memory);
    const publish = publishing(opened.maker);
    publish.toggleAccount('a');
    return { ...opened, publish, post: () => publish.publishInstagram(opened.state.show) };
  };
  const first = visit();
  const posted = first.post();
  first.leave();
  const next = visit();
  await next.post();
  expect([publishInstagram.mock.calls.length, next.publish.instagram.isWorking]).toEqual([1, true]);
  answer({ isAccepted: true, targets: [] });
  await posted;
  expect(first.ctx.host.toast).toHaveBeenCalledWith(expect.any(String), 'ok');
  expect(next.publish.instagram.isWorking).toBe(false);
});

test('accounts on Instagram are chosen once, and none is a choice too', async () => {
  const account = (account_id: string, status = '') => ({ platform: 'instagram', account_id, status });
  const accounts = [account('a'), account('lost', 'needs_reconnect')];
  const publishInstagram = vi.fn();
  const { maker, state } = open({
    instagram: async () => ({ configured: true, accounts }),
    tikTok: async () => ({}),
    publishInstagram,
  });
  const publish = publishing(maker);
  publish.start();
  await expect.poll(() => publish.state.chosen).toEqual(['a']);
  publish.toggleAccount('a');
  publish.start();
  await publish.publishInstagram(state.show);
  expect([publish.state.chosen, publish.instagram.isTrouble]).toEqual([[], true]);
  expect(publishInstagram).not.toHaveBeenCalled();
});

test('wishes written during an action are kept, each with its slide', async () => {
  let answer = (_: object) => {};
  const rewrite = vi.fn(() => new Promise<object>((told) => (answer = told)));
  const insert = async ({ slides }: Slideshow) => ({ slides: [...slides, slides[0]] });
  const { maker, state } = open({ rewrite, insert });
  const edits = editing(maker);
  const [one, two] = state.show.slides;
  edits.wish(one!, 'Shorter');
  const done = edits.rewrite(one!);
  edits.wish(one!, 'And funnier');
  edits.wish(two!, 'Name the price');
  await vi.waitFor(() => expect(rewrite).toHaveBeenCalled());
  answer({ slide: one });
  await done;
  await edits.insert(state, two!, 'before', '');
  expect([...edits.state.notes]).toEqual([
    [1, 'And funnier'],
    [3, 'Name the price'],
  ]);
});

test('pictures that are being made are ordered once, also by who left and found the script again meanwhile', async () => {
  const memory = new Map<string, object>();
  let answer = (_: Slide[]) => {};
  const render = vi.fn(() => new Promise<Slide[]>((told) => (answer = told)));
  const first = open({ render }, memory);
  const done = editing(first.maker).render();
  first.leave();

  const next = open({ render }, memory);
  Object.assign(next.state, { show: first.state.show });
  const paint = vi.spyOn(next.maker, 'paint');
  const edits = editing(next.maker);
  expect(edits.state.busy).toBe('render');
  await edits.render();
  await vi.waitFor(() => expect(render).toHaveBeenCalled());
  answer(first.state.show.slides);
  await done;
  expect(render).toHaveBeenCalledTimes(1);
  expect([edits.state.busy, next.state.show.isScript, paint.mock.calls.length]).toEqual([
    undefined,
    false,
    1,
  ]);
});
