// One page of a document with what lies on it, for the editor and for the view of a contract.
import { whenNear } from '../../../shared/when-near.ts';
import { openAddress } from '../../host/index.ts';
import { button, h } from '../../kits/making/index.ts';
import type { Annotation } from '../records.ts';
import { t } from '../words.ts';
import { styleOf } from './geometry.ts';
import type { Pictures } from './page-pictures.ts';

export interface PageView {
  /** The element of the page, with the page's proportions. */
  node: HTMLElement;
  /** Lies over the page's picture. Holds the fields, and the pictures and links that the business has added. */
  layer: HTMLElement;
  /** Whether the picture has loaded. Before that, the page's proportions are unknown, and no field can be placed. */
  isShown(): boolean;
  forget(): void;
}

/** The proportions of a page until its picture comes. */
const A4 = '210 / 297';

/** Loads the pictures of pages that are in view or close to it. */
export function pageLoader(pictures: Pictures) {
  const pages = whenNear('800px 0px');
  /** The proportions of the page loaded last, by document: the next page most likely has the same. */
  const shapes = new Map<string, string>();

  function pageView(file: string, page: number, name: string): PageView {
    const picture = h('img', { alt: '', draggable: 'false', hidden: true });
    const trouble = h('.ct-page-trouble');
    const layer = h('.ct-layer');
    const node = h(
      '.ct-page',
      { dataset: { page: `${file}:${page}`, theme: 'light' }, ariaLabel: name, role: 'group', tabIndex: 0 },
      picture,
      trouble,
      layer,
    );
    node.style.aspectRatio = shapes.get(file) ?? A4;
    let isShown = false;

    async function load() {
      trouble.replaceChildren();
      try {
        picture.src = await pictures(file, page);
        await picture.decode();
      } catch {
        const retry = button(t('Retry'), load, { kind: 'plain', small: true });
        trouble.replaceChildren(h('p', { role: 'alert' }, t('This page couldn’t be shown.')), retry);
        return;
      }
      const shape = `${picture.naturalWidth} / ${picture.naturalHeight}`;
      shapes.set(file, shape);
      node.style.aspectRatio = shape;
      picture.hidden = false;
      isShown = true;
    }

    pages.watch(node, load);
    return { node, layer, isShown: () => isShown, forget: () => pages.forget(node) };
  }

  return { pageView, end: pages.forgetAll };
}

/** The business's own pictures and links on a page. With `isEdited`, the links can't be pressed. */
export function annotationLayer(
  annotations: readonly Annotation[] | undefined,
  document: string,
  page: number,
  isEdited: boolean,
): HTMLElement[] {
  return (annotations ?? [])
    .filter((one) => one.document_id === document && one.page === page)
    .map((one) => {
      const { id, type, label, image = '', url = '' } = one;
      const isLink = !isEdited && type === 'link' && /^https:\/\//i.test(url);
      const content =
        type === 'image'
          ? h('img', { src: image, alt: label, draggable: 'false' })
          : h('span', { dir: 'auto' }, label);
      const props = { dataset: { annotation: id }, style: styleOf(one) };
      if (!isLink) return h('div', { ...props, class: `ct-annotation ${isEdited ? 'edited' : ''}` }, content);
      const open = (event: Event) => {
        event.preventDefault();
        void openAddress(url);
      };
      const outside = { href: url, target: '_blank', rel: 'noopener noreferrer', onclick: open };
      return h('a.ct-annotation', { ...props, ...outside }, content);
    });
}
