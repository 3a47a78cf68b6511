// Captures a screen of the application: collects its record, markup, styles, text and pictures, and uploads them.
import type { Crawl, CrawlItem } from './crawl-record.ts';
import type { CodeIntelligence } from './code-intelligence.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Pictures } from './pictures.ts';
import type { Queue } from './queue.ts';
import type { Readout } from './readout.ts';
import type { Report } from './report.ts';
import { opensForm, SAFETY } from './safety.ts';
import { absentDocuments, looksLikeSignIn, qualityOf, warningsOf } from './screen-evidence.ts';
import { makeScreenFiles } from './screen-files.ts';
import { identityOf, shortened, type ScreenMeta, type ScreenToCapture } from './screen-meta.ts';
import type { ScreenUpload } from './screen-upload.ts';
import { withoutWords } from './known-secrets.ts';
import { STAMP, SUB, type Seal } from './seal.ts';
import type { ContentFrame } from './content-frame.ts';
import type { Settling } from './settling.ts';
import { normalizeUrl, sameOrigin } from './url-identity.ts';

export interface CapturedScreen {
  key: string;
  id: string;
  meta: ScreenMeta;
  /**
   * The links to follow. Those in `meta` may be damaged, since secrets are hidden there: with the password "admin",
   * also in "/admin".
   */
  links: Pick<ScreenMeta, 'nav' | 'interactive'>;
  /** The addresses of links in the page's frames. */
  frameLinks: string[];
  content: ContentFrame | null;
  /** Set if the screen couldn't be restored. Then its controls aren't clicked. */
  isUnsafeToProbe?: boolean;
}

/**
 * A page counts as filtered if it shows less than this part of what it showed when it was captured. Its size also
 * changes a little by itself, for example with the time of day.
 */
const FILTERED = 0.7;

export type ScreenCapture = ReturnType<typeof makeScreenCapture>;

export function makeScreenCapture(
  crawl: Crawl,
  { uploadScreenSafe, wasTooLarge }: ScreenUpload,
  report: Report,
  calls: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  settling: Settling,
  pictures: Pictures,
  queue: Queue,
  code: CodeIntelligence,
  { withHudHidden }: Readout,
) {
  const { exec, execAllFrames } = calls;
  const { gatherFiles } = makeScreenFiles(crawl, calls, settling);

  /** Captures an address from the queue. Undefined if it redirects to a screen that was captured before. */
  async function captureScreen(item: CrawlItem, queuedNorm: string): Promise<CapturedScreen | undefined> {
    await settling.navigate(item);
    const { url: reached } = await settling.tab();
    let norm = queuedNorm;
    let url = item.url;
    if (normalizeUrl(reached).normalized !== queuedNorm) {
      if (!sameOrigin(reached, crawl.now.allowedOrigins) || queue.isUnsafeNavigation(reached))
        throw new Error('source_redirect_out_of_scope');
      norm = normalizeUrl(reached).normalized;
      const isKnown = crawl.now.visited[norm];
      // comes before the redirect is noted, or a pause during this call would put the page that was reached back into
      // the queue
      if (isKnown) await undoFilter(item, norm);
      (crawl.now.redirects ??= {})[queuedNorm] = norm;
      if (isKnown) return undefined;
      url = crawl.now.current = reached;
    }
    // the size is noted before the page is scrolled, which may add rows
    (crawl.now.sizes ??= {})[norm] = settling.size();
    await settling.assertReady();
    await settling.scrollThrough();
    const parentId = crawl.now.screenIds[item.parent] ?? '';
    const { via, depth } = item;
    const screen = await collectAndUpload({ url, norm, state: 'page', parentId, via, depth });
    crawl.now.visited[norm] = true;
    const added = queue.enqueueFrom({ ...screen, meta: { ...screen.meta, ...screen.links } }, item);
    if (added) report.say('queue', `נמצאו ${added} קישורים חדשים (${crawl.now.queue.length} בתור)`);
    crawl.now.budgets = {};
    await crawl.save();
    return screen;
  }

  /**
   * Some links, such as “Only open ones”, filter all lists of the application and lead back to the page. Opening the link
   * again mostly ends that. Otherwise all later lists would be captured without most of their rows.
   */
  async function undoFilter(item: CrawlItem, reached: string) {
    const isFiltered = () => settling.size() < (crawl.now.sizes?.[reached] ?? 0) * FILTERED;
    if (!isFiltered()) return;
    await settling.navigate(item);
    if (isFiltered()) report.warn(`source_lists_filtered:${queue.pathOf(item.url)}`);
  }

  async function collectAndUpload(target: ScreenToCapture): Promise<CapturedScreen> {
    const isPage = target.state === 'page';
    await settling.settle();
    report.phase('collecting', target.url);
    const collected = await exec(page.swPageReadiness);
    await calls.coverSecrets();
    const { words } = calls;
    const answers = await withHudHidden(() =>
      execAllFrames(page.swCollectPage, [{ safety: SAFETY, stampAttr: isPage ? STAMP : SUB }]),
    );
    const frames = withoutWords(answers, words);
    const top = frames.find(({ frameId }) => frameId === 0) ?? frames[0];
    if (!top?.result) throw new Error('page collection returned nothing');
    const others = frames.filter((frame) => frame !== top && frame.result);
    const record = top.result;
    if (looksLikeSignIn(record) && !(await settling.mayAskForPassword())) throw new Error('source_login');

    const gathered = await gatherFiles(record, others, isPage);
    const { issues } = gathered;
    if (settling.isMoving()) issues.push({ kind: 'page_still_moving' });
    const files = withoutWords(gathered.files, words);
    const answered = [record, ...others.map(({ result }) => result)];
    const evidence_quality = qualityOf(answered, [...absentDocuments(answered), ...issues]);
    for (const warning of warningsOf(evidence_quality, target.url)) report.warn(warning);

    report.phase('screenshot', target.url);
    const shot = await pictures.stable(false);
    const matches = 'signature' in shot.quality && shot.quality.signature === collected?.signature;
    if (!matches && !settling.isMoving()) report.warn('visual_dom_changed_during_collection');
    const whole = isPage ? await wholePicture() : undefined;
    if (!shot.data && !whole?.data) throw new Error('source_screenshot_unavailable');
    Object.assign(files, { viewport: shot.data, fullpage: whole?.data });

    const identity = identityOf(target, record);
    const key = identity.screen_key;
    const meta: ScreenMeta = {
      ...record,
      frames_meta: others.map(shortened),
      libraries: await code.libraries(),
      ...identity,
      captured_at: Date.now(),
      evidence_quality,
      visual_capture: {
        viewport: shot.quality,
        snapshots: [],
        skipped_snapshots: 0,
        dom_matches_viewport: matches,
        ...(whole && { fullpage: whole.quality }),
      },
      shots: { viewport: Boolean(shot.data), fullpage: Boolean(whole?.data) },
    };
    if (isPage) await code.codeIntelligence(meta, files);
    await settling.assertReady();
    report.phase('uploading', target.url);
    const answer = await uploadScreenSafe(meta, files, 'capture');
    const id = answer?.screen?.id;
    if (!id)
      throw new Error(wasTooLarge() ? 'source_screen_refused' : crawl.lastError || 'screen upload failed');
    crawl.now.screenIds[key] = id;
    crawl.now.stats.screens = Object.keys(crawl.now.screenIds).length;
    await crawl.save();
    if (isPage) {
      const name = (record.title || key).slice(0, 50);
      const sizes = `${record.tables.length} טבלאות · ${record.forms.length} טפסים · ${record.interactive.length} פקדים`;
      report.say('capture', `נקלט מסך ${crawl.now.stats.screens}: ${name}`, sizes);
    }
    for (const { bytes = 0 } of Object.values(answer.files ?? {})) crawl.count('bytes', bytes);
    report.phase('mapping', target.url);
    await seal.flushRefusedWrites(id);
    await network.drain(id);
    if (isPage) await code.harvestAssets(meta);
    const content = isPage ? await settling.contentFrame(record, frames).catch(() => null) : null;
    const shown = answers[frames.indexOf(top)]!.result;
    const inFrames = answers.flatMap(({ result }) =>
      result && result !== shown
        ? result.interactive.filter(
            ({ kind, high_stakes, label }) => kind !== 'action' && (!high_stakes || opensForm(label)),
          )
        : [],
    );
    return {
      ...{ key, id, meta, content },
      links: { nav: shown.nav, interactive: shown.interactive },
      frameLinks: inFrames.map(({ href }) => href).filter(Boolean),
    };
  }

  async function wholePicture() {
    const size = await exec(page.swScrollInfo);
    const shot = await pictures.stable(true);
    const { fullPageMaxHeight } = crawl.now.settings;
    const height = size?.docH ?? 0;
    if (height > fullPageMaxHeight) report.warn('visual_fullpage_height_limit');
    return {
      data: shot.data,
      quality: {
        ...shot.quality,
        document_width: size?.docW ?? 0,
        document_height: height,
        requested_height: Math.min(height, fullPageMaxHeight),
        truncated: height > fullPageMaxHeight,
        scope: 'document_only_not_all_inner_scroll_positions',
      },
    };
  }

  return { captureScreen, collectAndUpload, uploadScreenSafe };
}
