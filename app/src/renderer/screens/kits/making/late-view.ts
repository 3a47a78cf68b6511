// Loads a view when it is first shown.
import { fill, h, waitingNote } from '../../host/index.ts';
import { errorNote } from './elements.ts';
import { t } from './words.ts';

/** Shows a loading note, then what `mount` builds. If that fails, shows the failure and a retry. */
export async function mountLate(place: HTMLElement, mount: (box: HTMLElement) => Promise<unknown>) {
  const box = h('div');
  const isWanted = () => box.parentNode === place; // false once another view has taken the place
  fill(place, waitingNote(), box);
  try {
    await mount(box);
    if (isWanted()) fill(place, box);
  } catch (failure) {
    if (!isWanted()) return;
    fill(
      place,
      errorNote(failure, () => mountLate(place, mount), t('cr_vd_module_missing')),
    );
  }
}
