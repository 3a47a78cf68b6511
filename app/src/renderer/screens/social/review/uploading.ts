// Uploads the owner's own picture or video as the next version of the item under review, after a check against the
// networks' limits. Also shows a version that was imported from a link.
import { button } from '../../../shared/element.ts';
import { h } from '../../host/index.ts';
import { failureText, networkTile, uploadVersion } from '../../kits/social/index.ts';
import { loadLimits, type Catalog } from '../limits/catalog.ts';
import { mediaProblems, type Problem } from '../limits/media-check.ts';
import { readMediaFacts } from '../limits/media-facts.ts';
import type { UploadOutcome } from '../records.ts';
import { readOutcome } from '../records.ts';
import { t } from '../words.ts';
import type { Review } from './model.ts';

const ACCEPT = {
  video: 'video/mp4,video/quicktime,video/webm,.m4v,image/jpeg,image/png,image/webp',
  image: 'image/jpeg,image/png,image/webp',
  carousel: 'image/jpeg,image/png,image/webp,video/mp4,video/quicktime',
  text: '',
};

type FoundProblem = Problem & { file: string };

export function uploading(review: Review, paint: () => void) {
  const { ctx, hub } = review;
  const state = {
    catalog: undefined as Catalog | undefined,
    /** The share of the file that has arrived; "checking" while the platform reads the file. */
    progress: undefined as number | 'checking' | undefined,
    batch: undefined as { n: number; m: number } | undefined,
  };
  void loadLimits(hub.calls.limits).then((catalog) => {
    state.catalog = catalog;
    if (!ctx.signal.aborted) review.draw();
  });

  const itemNow = () => review.state.detail?.item;

  async function choose() {
    const item = itemNow();
    if (!item || item.kind === 'text') return;
    const files = await ctx.chooseFiles({
      accept: ACCEPT[item.kind],
      multiple: item.kind === 'carousel',
    });
    await check(files);
  }

  /** Uploads the files if no problem is found. Otherwise first shows the owner what the networks wouldn't accept. */
  async function check(chosen: readonly File[]) {
    const item = itemNow();
    const files = item?.kind === 'carousel' ? chosen : chosen.slice(0, 1);
    if (!item || !files.length || state.progress !== undefined) return;
    const reading = Promise.all(files.map(readMediaFacts));
    const catalog = await loadLimits(hub.calls.limits); // the owner may be faster than the first reading of it
    const problems = (await reading).flatMap((one) =>
      mediaProblems(one, catalog, item).map((problem) => ({
        ...problem,
        file: files.length > 1 ? one.name : '',
      })),
    );
    if (!problems.length) await sendAll(files);
    else if (ctx.signal.aborted) hub.ctx.toast(t('review.uploadFailed'), 'error');
    else askAnyway(files, problems, item.kind !== 'text');
  }

  function askAnyway(files: readonly File[], problems: FoundProblem[], canUpload: boolean) {
    const act = (look: string, text: string, work: () => unknown) =>
      button(look, text, () => {
        sheet.close();
        void work();
      });
    const sheet = ctx.sheet({
      title: t('media.checkTitle'),
      over: hub.over,
      body: h('ul.hub-problems', problems.map(problemRow)),
      actions: [
        act('', t('media.another'), choose),
        canUpload && act('primary', t('media.uploadAnyway'), () => sendAll(files)),
      ],
    });
  }

  async function sendAll(files: readonly File[]) {
    for (const [at, file] of files.entries()) {
      if (files.length > 1) state.batch = { n: at + 1, m: files.length };
      await send(file, files.length > 1);
    }
    state.batch = undefined;
    paint();
  }

  async function send(file: File, stays: boolean) {
    const show = (progress: typeof state.progress) => {
      state.progress = progress;
      paint();
    };
    show(0);
    try {
      const answer = await uploadVersion(hub.ctx, review.id, file, { onProgress: show });
      if (ctx.signal.aborted) {
        hub.ctx.toast(t('review.uploadDone', { n: file.name }), 'ok');
        void hub.reloadLists();
        return;
      }
      show('checking');
      await take(readOutcome(answer), file.name, stays);
    } catch (failure) {
      hub.ctx.toastFailure(failure, failureText(failure, t('review.uploadFailed')));
    } finally {
      show(undefined);
    }
  }

  /** Reads the item again, then shows the new version or tells what became of the file. */
  async function take({ version, state: how }: UploadOutcome, name: string, stays = false) {
    const detail = await review.load();
    void hub.reloadLists();
    const isReady = detail?.versions.some(({ id, state }) => id === version.id && state === 'ready');
    if (isReady) review.takeIn(version.id, { stays });
    else if (version.state === 'failed')
      hub.ctx.toast(t('review.versionFailed', { n: name, e: version.error }), 'error');
    else if (how === 'uploading') hub.ctx.toast(t('review.importDownloading'));
  }

  return {
    state,
    choose,
    check,
    imported: (outcome: UploadOutcome) => take(outcome, outcome.filename),
  };
}

const problemRow = ({ network, file, text, severity }: FoundProblem) =>
  h(
    'li',
    { class: severity },
    network ? networkTile(network) : h('span'),
    h('span', file && [h('bdi', file), ' · '], text),
  );
