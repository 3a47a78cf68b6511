// Shows the preview's page on any element of the window, instead of in its tab.
import { isWebAddress } from '../../../../shared/web-address.ts';
import { docView } from './document-view.ts';
import { openPage, stopPage, type PageHolder } from './page-holder.ts';

const RADIUS = 14;

let guest: PageHolder | undefined;

/** Shows the web page over an element. True once it is visible; false if it fails, or is closed or replaced first. */
export async function attach(element: HTMLElement, url: string): Promise<boolean> {
  if (!isWebAddress(url)) return false;
  return new Promise((resolve) => {
    const holder: PageHolder = {
      element,
      radius: RADIUS,
      onState: ({ ready }) => ready && resolve(true),
      onFailed: () => resolve(false),
      onFile(url, title) {
        stopPage();
        element.replaceChildren(docView(url, { title }));
      },
      onLost() {
        if (guest === holder) guest = undefined;
        resolve(false);
      },
    };
    guest = holder;
    void openPage(url, holder);
  });
}

export function detach(element = guest?.element) {
  if (guest && guest.element === element) stopPage();
}
