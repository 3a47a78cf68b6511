// An element of a screen in which the owner can drop or paste files. All other files go to the chat's composer.

/** Takes files dropped on `zone`, or pasted inside it. `zone` has the class "drop" while files are over it. */
export function takeFilesIn(zone: HTMLElement, onFiles: (files: File[]) => unknown) {
  const accept = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    zone.classList.add('drop');
  };
  const take = (event: Event, carried: DataTransfer | null) => {
    zone.classList.remove('drop');
    if (!carried?.files.length || event.defaultPrevented) return; // a zone inside this one has taken the files
    event.preventDefault();
    void onFiles([...carried.files]);
  };
  zone.dataset.dropZone = '';
  zone.addEventListener('dragenter', accept);
  zone.addEventListener('dragover', accept);
  zone.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!zone.contains(relatedTarget as Node | null)) zone.classList.remove('drop');
  });
  zone.addEventListener('drop', (event) => take(event, event.dataTransfer));
  zone.addEventListener('paste', (event) => take(event, event.clipboardData));
}

/** Whether `target` is in a drop zone, or in a screen with one: files that just miss it weren't meant for the chat. */
export function isNearDropZone(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  if (target.closest('[data-drop-zone]')) return true;
  const zones = target.closest('#embed-host')?.querySelectorAll('[data-drop-zone]') ?? [];
  return [...zones].some((zone) => zone.checkVisibility());
}
