// The tabs of the video studio: single videos and automations for everybody, campaigns and slideshows for admins.
import { h, makingPart, mountLate, tabs } from '../kits/making/index.ts';
import type { Studio } from './studio.ts';
import { t } from './words.ts';

type Tab = 'studio' | 'campaign' | 'slideshow' | 'automation';

/** `videos` is the content of the first tab. */
export function studioTabs(studio: Studio, videos: HTMLElement) {
  const { ctx, isAdmin } = studio;
  const campaign = h('div', { hidden: true });
  /** Holds the slideshows or the automations, which are built anew at each visit. */
  const visited = h('div', { hidden: true });
  let leaveVisited = () => {};
  let shown: Tab | undefined;

  const bar = tabs<Tab>(
    [
      { key: 'studio', label: t('w:videoStudio.tab.studio'), icon: 'video' },
      isAdmin && { key: 'campaign', label: t('w:videoStudio.tab.campaign'), icon: 'sparkle' },
      isAdmin && { key: 'slideshow', label: t('w:videoStudio.tab.slideshow'), icon: 'layers' },
      { key: 'automation', label: t('w:videoStudio.tab.automation'), icon: 'clock' },
    ],
    show,
    'studio',
  );

  function show(tab: Tab) {
    if (tab === shown) return; // a click on the open tab must not empty its form
    shown = tab;
    leaveVisited();
    visited.replaceChildren();
    videos.hidden = tab !== 'studio';
    campaign.hidden = tab !== 'campaign';
    visited.hidden = !videos.hidden || !campaign.hidden;
    ctx.setPlace(t(`w:videoStudio.tab.${tab}`));
    if (tab === 'campaign' && !campaign.hasChildNodes())
      void mountLate(campaign, async (box) => {
        const { campaignView } = await import('./campaign/campaign-view.ts');
        box.append(campaignView(studio));
      });
    if (visited.hidden) return;
    const visit = makingPart(ctx);
    leaveVisited = visit.leave;
    void mountLate(visited, async (box) => {
      if (tab === 'slideshow') {
        const { mountSlideshows } = await import('../kits/making/slideshow/index.ts');
        await mountSlideshows(box, visit.ctx);
      } else {
        const { mountAutomations } = await import('../kits/making/slideshow/automations/index.ts');
        await mountAutomations(box, visit.ctx);
      }
    });
  }
  show('studio');
  return [bar.node, videos, campaign, visited];
}
