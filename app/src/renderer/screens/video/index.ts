// The video studio: clips from a prompt and pictures, talking avatars, and long videos made of clips.
import './video.css';
import { append, button, errorNote, fill, h, screen, type MakingContext } from '../kits/making/index.ts';
import { waitingNote } from '../host/index.ts';
import { videoForm } from './form/form.ts';
import { gallery } from './gallery/gallery.ts';
import { openPlayer } from './gallery/player.ts';
import type { Access, Models } from './records.ts';
import { videoRoutes } from './routes.ts';
import { openStudio } from './studio.ts';
import { studioTabs } from './studio-tabs.ts';
import { creditsBar } from './credits-bar.ts';
import { waitlist } from './waitlist.ts';
import { t, words as ownWords } from './words.ts';

/** How long the form waits for the list of models, so that the form doesn't change once the owner uses it. */
const MODELS_MS = 700;

async function build(root: HTMLElement, ctx: MakingContext) {
  const place = h('.vd-place');
  append(
    root,
    h(
      '.ck-studio.video-studio',
      h('div', h('h2', t('w:videoStudio.title')), h('p.muted', t('w:videoStudio.subtitle'))),
      place,
    ),
  );
  await open();

  async function open() {
    fill(place, waitingNote(t('w:videoStudio.loading')));
    try {
      const routes = videoRoutes(ctx);
      const models = routes.models();
      const settled = models.catch(() => {});
      const access = await routes.access();
      if (access.allowed) await Promise.race([settled, new Promise<void>((go) => ctx.later(MODELS_MS, go))]);
      if (!ctx.alive) return;
      if (access.allowed) buildStudio(access, models);
      else fill(place, access.mayJoin ? waitlist(ctx, access.hasAsked) : locked());
    } catch (failure) {
      fill(place, errorNote(failure, open, t('w:videoStudio.err.access')));
    }
  }

  function locked() {
    return h(
      '.empty',
      h('strong', t('w:videoStudio.locked.title')),
      button(t('w:videoStudio.locked.back'), ctx.host.window.backToChat, { kind: 'primary' }),
    );
  }

  function buildStudio(access: Access, models: Promise<Models>) {
    const studio = openStudio(ctx, access, () => fill(place, waitlist(ctx, false)), place);
    const form = videoForm(studio);
    function toForm() {
      root.scrollTo({ top: 0 });
      form.focus();
    }
    const columns = h(
      '.ck-columns',
      form.node,
      gallery(studio, (job) => openPlayer(studio, job, toForm)),
    );
    fill(place, creditsBar(studio, access.isConfigured), studioTabs(studio, columns));
    studio.start(models);
  }
}

export const { words, mount } = screen({ words: ownWords, mount: build });
