// A test screen for what every business screen can use from `screens/host/`: files, streams, markdown. Its argument is
// the text it draws.
import { h, takeFilesIn, type ScreenContext } from '../../app/src/renderer/screens/host/index.ts';
import { csvFile } from '../../app/src/renderer/shared/csv.ts';
import { md } from '../../app/src/renderer/shared/screen-markdown/md.ts';

export function mount(root: HTMLElement, ctx: ScreenContext) {
  const happened = h('ol.happened');
  const note = (text: unknown) => happened.append(h('li', String(text)));

  async function upload(files: File[]) {
    await ctx.upload('/api/contracts/echo', await ctx.filesOf(files));
    note(`uploaded ${files.map(({ name }) => name)}`);
  }

  async function save() {
    const { saved } = await ctx.saveFile('orders.csv', csvFile([['לחם', '=1+1']]));
    note(saved ? 'saved' : 'cancelled');
  }

  const zone = h('button.zone', { onclick: () => ctx.chooseFiles().then(upload) }, 'Upload');
  takeFilesIn(zone, upload);
  ctx.stream('/api/practice/events?kind=open', (event) => 'data' in event && note(event.data));
  root.append(
    h(
      '.ns-page',
      h('.ns-row', zone, h('button', { onclick: save }, 'Save')),
      md(String(ctx.argument), { onRef: (label) => note(`source ${label}`) }),
      h('audio', { src: ctx.media('/api/uploads/1mib.wav'), preload: 'metadata' }),
      happened,
    ),
  );
}
