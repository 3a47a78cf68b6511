// Fills the brief from the owner's landing page, and shows the pictures that were found there.
import { button, field, fill, h, icon, input, rest } from '../../kits/making/index.ts';
import { onEnter } from '../../../shared/keys.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { analyzeLanding, typeLandingUrl, useAsReference } from '../reference.ts';
import type { SitePicture } from '../routes.ts';
import type { Studio } from '../studio.ts';
import { COST } from '../tables.ts';
import { t } from '../words.ts';

export function landingSection(studio: Studio) {
  const { status, work, ctx } = studio;
  const address = input({
    type: 'url',
    dir: 'ltr',
    placeholder: 'https://example.com/offer',
    oninput: () => typeLandingUrl(studio, address.value),
    onkeydown: onEnter(() => analyzeLanding(studio)),
  });
  const analyze = button('', () => analyzeLanding(studio), { kind: 'plain' });
  const source = h('.gr-source');
  const pictures = h('.ns-stack');
  const node = h(
    'details.gr-fold',
    h('summary', t('cr_gr_start_from_site')),
    h(
      '.ns-stack',
      h(
        'div',
        h('strong', t('w:creativeGen.autofill.title')),
        h('p.ns-faint', t('w:creativeGen.autofill.subtitle')),
      ),
      h('.ns-row.gr-beside', field(t('w:creativeGen.field.landingUrl'), address), analyze),
      source,
      pictures,
    ),
  );
  const [sourceChanged, picturesChanged, labelChanged] = [whenDifferent(), whenDifferent(), whenDifferent()];
  let wasFilled = false;

  function pictureButton({ url, label, recommended }: SitePicture, at: number) {
    const isUsed = work.reference.url === url;
    return h(
      'button.gr-site-picture',
      {
        type: 'button',
        ariaPressed: String(isUsed),
        onclick: () =>
          studio.isBusy() || useAsReference(studio, url, t('w:creativeGen.notice.websiteImageSelected')),
      },
      h('img', { src: ctx.shown(url), alt: '', loading: 'lazy', referrerPolicy: 'no-referrer' }),
      h(
        'span',
        { dir: 'auto' },
        isUsed
          ? t('w:creativeGen.siteImages.selected')
          : label || t('w:creativeGen.siteImages.imageLabel', { index: at + 1 }),
      ),
      h(
        'span.ns-faint',
        t(isUsed ? 'w:creativeGen.siteImages.usedAsReference' : 'w:creativeGen.siteImages.useImage'),
      ),
      recommended && h('span.ns-badge.accent', t('w:creativeGen.siteImages.recommended')),
    );
  }

  function update() {
    const { landing, isAnalyzing } = status;
    const isBusy = studio.isBusy();
    if (address.value !== landing.url) address.value = landing.url;
    rest(isBusy, address, analyze);
    labelChanged(isAnalyzing, () =>
      fill(
        analyze,
        isAnalyzing ? t('w:creativeGen.action.analyzing') : t('w:creativeGen.action.analyze', { cost: COST }),
      ),
    );
    // the section unfolds when there is something new to see; after that it stays as the owner left it
    const isFilled = !!landing.source || landing.images.length > 0 || isAnalyzing;
    if (isFilled && !wasFilled) node.open = true;
    wasFilled = isFilled;
    sourceChanged(landing.source, () =>
      fill(
        source,
        landing.source && [
          icon('globe', 14),
          h(
            'div',
            { dir: 'auto' },
            h('strong', landing.source.title),
            h('p.ns-faint', landing.source.summary),
          ),
        ],
      ),
    );
    picturesChanged([landing.images, work.reference.url], () =>
      fill(
        pictures,
        landing.images.length > 0 && [
          h(
            'div',
            h('h4', t('w:creativeGen.siteImages.title')),
            h('p.ns-faint', t('w:creativeGen.siteImages.subtitle', { count: landing.images.length })),
          ),
          h('.gr-site-pictures', landing.images.map(pictureButton)),
        ],
      ),
    );
    // another reference picture can't be chosen while images are made from the present one
    rest(isBusy, ...pictures.querySelectorAll('button'));
  }
  return { node, update };
}
