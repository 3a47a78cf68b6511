// The area where files are dropped, with buttons to choose files or a folder instead.
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { t } from '../words.ts';
import { droppedFiles, type GivenFiles } from './dropped-files.ts';
import { ACCEPTED, isSkipped } from './file-rules.ts';

interface DropArea {
  title: string;
  hint: string;
  onFiles(given: GivenFiles): unknown;
}

export function dropArea(ctx: ScreenContext, { title, hint, onFiles }: DropArea) {
  const folderChooser = h('input', { type: 'file', multiple: true, hidden: true, webkitdirectory: true });
  folderChooser.onchange = () => {
    const files = [...(folderChooser.files ?? [])];
    folderChooser.value = ''; // so that the same folder can be chosen again
    void onFiles({
      files: files.filter(({ webkitRelativePath }) => !isSkipped(webkitRelativePath)),
      unreadable: 0,
    });
  };

  async function chooseFiles() {
    const files = await ctx.chooseFiles({ accept: ACCEPTED.join(','), multiple: true });
    if (files.length) await onFiles({ files, unreadable: 0 });
  }

  const area = h(
    '.brain-drop',
    // keeps the chat's message box from taking files that are dropped here
    { dataset: { dropZone: '' } },
    iconEl('inbox', 20),
    h('.brain-drop-words', h('strong', title), h('span.ns-faint', hint)),
    h(
      '.ns-row',
      button('', t('choose_files'), chooseFiles),
      button('', t('choose_folder'), () => folderChooser.click()),
      folderChooser,
    ),
  );

  const carried = ({ dataTransfer }: DragEvent) =>
    dataTransfer?.types.includes('Files') ? dataTransfer : undefined;
  const accept = (event: DragEvent) => {
    if (!carried(event)) return;
    event.preventDefault();
    area.classList.add('drop');
  };
  area.addEventListener('dragenter', accept);
  area.addEventListener('dragover', accept);
  area.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!area.contains(relatedTarget as Node | null)) area.classList.remove('drop');
  });
  area.addEventListener('drop', (event) => {
    area.classList.remove('drop');
    const data = carried(event);
    if (!data) return;
    event.preventDefault();
    void droppedFiles(data).then(onFiles);
  });
  return area;
}
