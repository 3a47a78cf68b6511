// Rows that can be dragged onto other rows. A drag carries an id; its data type decides where it can be dropped.
import { hold } from './redraw-when-free.ts';

let letGo: (() => void) | undefined;

/** Makes `row` draggable. During the drag the row has the class "dragging". */
export function dragAs(row: HTMLElement, type: string, id: string) {
  row.draggable = true;
  row.addEventListener('dragstart', (event) => {
    if (!event.dataTransfer || !row.draggable) return;
    event.stopPropagation();
    event.dataTransfer.clearData();
    event.dataTransfer.setData(type, id);
    event.dataTransfer.effectAllowed = 'move';
    endDrag();
    const release = hold(row);
    row.classList.add('dragging');
    letGo = () => {
      row.classList.remove('dragging');
      release();
    };
  });
  row.addEventListener('dragend', endDrag);
}

/** Accepts drags of `type` on `zone`, which then has the class "drop". Other drags, such as files, go to the window. */
export function takeDrops(
  zone: HTMLElement,
  type: string,
  onDrop: (id: string) => void,
  accepts = () => true,
) {
  const carried = ({ dataTransfer }: DragEvent) =>
    dataTransfer?.types.includes(type) && accepts() ? dataTransfer : undefined;
  const accept = (event: DragEvent) => {
    const data = carried(event);
    if (!data) return;
    event.preventDefault();
    data.dropEffect = 'move';
    zone.classList.add('drop');
  };
  zone.addEventListener('dragenter', accept);
  zone.addEventListener('dragover', accept);
  zone.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!zone.contains(relatedTarget as Node | null)) zone.classList.remove('drop');
  });
  zone.addEventListener('drop', (event) => {
    const id = carried(event)?.getData(type);
    if (!id) return;
    event.preventDefault();
    event.stopPropagation();
    endDrag();
    onDrop(id);
  });
}

function endDrag() {
  letGo?.();
  letGo = undefined;
  for (const zone of document.querySelectorAll('.drop')) zone.classList.remove('drop');
}
