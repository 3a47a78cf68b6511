// A test screen with most of what `kits/making` offers to screens. It lists what has happened.
import {
  button,
  copyAndTell,
  download,
  fill,
  h,
  pickFiles,
  screen,
  tabs,
  toggle,
  type MakingContext,
} from '../../app/src/renderer/screens/kits/making/index.ts';
import { t, words as ownWords } from '../../app/src/renderer/screens/contracts/words.ts';

const ECHO = '/api/contracts/echo';
const ODD_PICTURE = '/api/uploads/photo (1)+a,b~.png';

function build(root: HTMLElement, ctx: MakingContext) {
  const happened = h('ol.happened');
  const note = (...facts: unknown[]) => happened.append(h('li', facts.join(' ')));
  const act = (name: string, work: () => Promise<unknown>) =>
    button(name, async () =>
      note(name, await work().catch(({ status, data }) => JSON.stringify([status, data]))),
    );

  async function upload() {
    const file = await pickFiles('text/plain');
    if (!file) return 'nothing';
    const echo = (await ctx.upload(ECHO, file, { n: 1 }, { fieldName: 'document' })) as { size: number };
    return echo.size > 0;
  }
  async function binary() {
    const { blob, url, type } = await ctx.binary('GET', ODD_PICTURE);
    root.append(h('img', { src: url, alt: 'Binary', onload: () => note('shown') }));
    return [type, (await download(blob, 'photo.png')) ? 'saved' : 'cancelled'].join(' ');
  }

  const counted: string[] = [];
  const events = ctx.stream('GET', '/api/generate/practice-events?kind=open', null, (name) =>
    counted.push(name),
  );
  void events.done.then(({ ok }) => note('stream', ok));
  ctx.every(60_000, () => {});
  ctx.setPlace('Kit · test');
  const picked = tabs(
    [
      { key: 'one', label: 'One', badge: 0 },
      { key: 'two', label: 'Two' },
    ],
    (key) => note('tab', key),
    'one',
  );

  fill(
    root,
    picked.node,
    h('p.sentence', { text: t('The action could not be completed. ') + t('Never written {n}', { n: 1 }) }),
    h('img', { src: ctx.absolute('/practice/files/a.png'), alt: 'Absolute' }),
    toggle(true, (on) => note('toggle', on), 'Switch'),
    act('Upload', upload),
    act('Binary', binary),
    act('Picture', async () => (await ctx.picture(ODD_PICTURE)).slice(0, 22)),
    act('Save', async () => ((await ctx.saveFile('/api/uploads/a.txt', 'a.txt')) ? 'saved' : 'cancelled')),
    act('Rename', async () => JSON.stringify((await ctx.host.ask({ title: 'Name', value: 'old' }))?.trim())),
    act('Refused', () => ctx.post('/api/contracts/refused')),
    act('Copy', () => copyAndTell('copied')),
    act('Ask', async () => {
      const answer = await ctx.dialog('Sure?', 'Really', [{ label: 'Yes', value: () => 'yes' }]);
      document.documentElement.dataset.answered = String(answer);
      return answer;
    }),
    happened,
  );
  if (ctx.takeHandoff() === 'fail') throw new Error('Not this time');
}

export const { words, mount } = screen({ words: ownWords, mount: build });
