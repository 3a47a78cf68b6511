// A screen's own place for files. The composer, which otherwise takes every file that reaches the window, stays away.

/** Files dropped on `zone`, or pasted while the focus is inside it. It has the class "drop" while files are over it. */
export function takeFilesIn(zone: HTMLElement, onFiles: (files: File[]) => unknown) {
  const accept = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    zone.classList.add('drop');
  };
  const take = (event: Event, carried: DataTransfer | null) => {
    zone.classList.remove('drop');
    if (!carried?.files.length || event.defaultPrevented) return; // a zone inside this one was first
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

/** In a zone, or anywhere in a screen that shows one: a file that misses the zone wasn't meant for the chat either. */
export function isNearDropZone(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  if (target.closest('[data-drop-zone]')) return true;
  const zones = target.closest('#embed-host')?.querySelectorAll('[data-drop-zone]') ?? [];
  return [...zones].some((zone) => zone.checkVisibility());
}
