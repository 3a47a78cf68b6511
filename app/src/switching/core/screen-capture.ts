// One screen of the captured application becomes one upload: its record, its markup, its look, its text and its pictures.
import type { CaptureClient, PlatformFailure, ScreenAnswer, ScreenFiles } from './client.ts';
import { textOf, type Crawl, type CrawlItem, type Via } from './crawl-record.ts';
import type { CodeIntelligence } from './code-intelligence.ts';
import type { FrameResult, PageFunction } from './host.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { PageRecord } from './page/record/collect-page.ts';
import type { Pictures } from './pictures.ts';
import type { Queue } from './queue.ts';
import type { Readout } from './readout.ts';
import type { Report } from './report.ts';
import { SAFETY } from './safety.ts';
import { shortened, type ScreenMeta } from './screen-meta.ts';
import { STAMP, SUB, type Seal } from './seal.ts';
import type { ContentFrame } from './content-frame.ts';
import type { Settling } from './settling.ts';
import { hashString, normalizeUrl, sameOrigin, screenKey } from './url-identity.ts';

export type ScreenState = 'page' | 'menu' | 'modal' | 'variant';

export interface ScreenWish {
  url: string;
  norm: string;
  state: ScreenState;
  parentId: string;
  via: Via | null;
  depth: number;
  fingerprint?: string;
  frameUrl?: string;
}

export interface CapturedScreen {
  key: string;
  id: string;
  meta: ScreenMeta;
  /** Links of the other documents. */
  frameLinks: string[];
  content: ContentFrame | null;
  /** It didn't come back as it was: its controls are left alone. */
  isUnsafeToProbe?: boolean;
}

const tooLarge = [413, 422];

type Issue = { kind: string; count?: number; collector?: string; frameId?: number };

export type ScreenCapture = ReturnType<typeof makeScreenCapture>;

export function makeScreenCapture(
  crawl: Crawl,
  client: CaptureClient,
  report: Report,
  { exec, execAllFrames }: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  settling: Settling,
  pictures: Pictures,
  queue: Queue,
  code: CodeIntelligence,
  { withHudHidden }: Readout,
) {
  /** The last screen that didn't go up was refused for its size, also without what matters least. */
  let isTooLarge = false;

  /** Of a queued address; nothing when that leads to a screen that is known. */
  async function captureScreen(item: CrawlItem, queuedNorm: string): Promise<CapturedScreen | undefined> {
    await settling.navigate(item);
    const { url: reached } = await settling.tab();
    let norm = queuedNorm;
    let url = item.url;
    if (normalizeUrl(reached).normalized !== queuedNorm) {
      if (!sameOrigin(reached, crawl.now.allowedOrigins) || queue.isUnsafeNavigation(reached))
        throw new Error('source_redirect_out_of_scope');
      norm = normalizeUrl(reached).normalized;
      (crawl.now.redirects ??= {})[queuedNorm] = norm;
      if (crawl.now.visited[norm]) return undefined;
      url = crawl.now.current = reached;
    }
    await settling.assertReady();
    await settling.scrollThrough();
    const parentId = crawl.now.screenIds[item.parent] ?? '';
    const { via, depth } = item;
    const screen = await collectAndUpload({ url, norm, state: 'page', parentId, via, depth });
    crawl.now.visited[norm] = true;
    const added = queue.enqueueFrom(screen, item);
    if (added) report.say('queue', `נמצאו ${added} קישורים חדשים (${crawl.now.queue.length} בתור)`);
    crawl.now.budgets = {};
    await crawl.save();
    return screen;
  }

  async function collectAndUpload(wish: ScreenWish): Promise<CapturedScreen> {
    const isPage = wish.state === 'page';
    await settling.settle();
    report.phase('collecting', wish.url);
    const collected = await exec(page.swPageReadiness);
    const frames = await withHudHidden(() =>
      execAllFrames(page.swCollectPage, [{ safety: SAFETY, stampAttr: isPage ? STAMP : SUB }]),
    );
    const top = frames.find(({ frameId }) => frameId === 0) ?? frames[0];
    if (!top?.result) throw new Error('page collection returned nothing');
    const others = frames.filter((frame) => frame !== top && frame.result);
    const record = top.result;
    const hasPassword = record.forms.some((form) =>
      (form as { fields: { type: string }[] }).fields.some(({ type }) => type === 'password'),
    );
    const isSignIn = hasPassword && record.text.length < 1500 && !(await settling.mayAskForPassword());
    if (isSignIn) throw new Error('source_login');

    const issues: Issue[] = [];
    const files = await gatherFiles(wish, frames, others, issues);
    const answered = [record, ...others.map(({ result }) => result)];
    const evidence_quality = qualityOf(answered, issues, wish.url);

    report.phase('screenshot', wish.url);
    const shot = await pictures.stable(false);
    const matches = 'signature' in shot.quality && shot.quality.signature === collected?.signature;
    if (!matches) report.warn('visual_dom_changed_during_collection');
    const whole = isPage ? await wholePicture() : undefined;
    if (!shot.data && !whole?.data) throw new Error('source_screenshot_unavailable');
    Object.assign(files, { viewport: shot.data, fullpage: whole?.data });

    const key = screenKey(wish.norm, fingerprintOf(wish, record));
    const meta: ScreenMeta = {
      ...record,
      frames_meta: others.map(shortened),
      libraries: await code.libraries(),
      screen_key: key,
      url: wish.url,
      normalized_url: wish.norm,
      template_key: normalizeUrl(wish.url).template,
      state: wish.state,
      parent_screen_id: wish.parentId,
      via: wish.via,
      depth: wish.depth,
      frame_url: wish.frameUrl ?? '',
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
    report.phase('uploading', wish.url);
    const answer = await uploadScreenSafe(meta, files, 'capture');
    const id = answer?.screen?.id;
    if (!id)
      throw new Error(isTooLarge ? 'source_screen_refused' : crawl.lastError || 'screen upload failed');
    crawl.now.screenIds[key] = id;
    crawl.now.stats.screens = Object.keys(crawl.now.screenIds).length;
    await crawl.save();
    if (isPage) {
      const name = (record.title || key).slice(0, 50);
      const sizes = `${record.tables.length} טבלאות · ${record.forms.length} טפסים · ${record.interactive.length} פקדים`;
      report.say('capture', `נקלט מסך ${crawl.now.stats.screens}: ${name}`, sizes);
    }
    for (const { bytes = 0 } of Object.values(answer.files ?? {})) crawl.count('bytes', bytes);
    report.phase('mapping', wish.url);
    await seal.flushRefusedWrites(id);
    await network.drain(id);
    if (isPage) await code.harvestAssets(meta);
    const content = isPage ? await settling.contentFrame(record, frames).catch(() => null) : null;
    const links = others.flatMap(({ result }) =>
      result.interactive.filter(({ kind, high_stakes }) => kind !== 'action' && !high_stakes),
    );
    return { key, id, meta, frameLinks: links.map(({ href }) => href).filter(Boolean), content };
  }

  async function gatherFiles(
    wish: ScreenWish,
    frames: FrameResult<PageRecord>[],
    others: FrameResult<PageRecord>[],
    issues: Issue[],
  ): Promise<ScreenFiles> {
    const { settings } = crawl.now;
    const files: ScreenFiles = {};
    const documents = others.length + 1;
    const share = (budget: number) => Math.max(1, Math.floor(budget / documents));
    const declared = frames.reduce((sum, { result }) => sum + (result?.frames.length ?? 0), 0);
    const absent = declared + 1 - documents;
    if (absent > 0) issues.push({ kind: 'embedded_documents_unavailable', count: absent });

    /** Of every document that answered before; what is missing or cut is told, never hidden. */
    async function fromAll<Function extends PageFunction>(func: Function, args: Parameters<Function>) {
      const answers = await execAllFrames(func, args);
      const collector = func.name;
      for (const { frameId } of [{ frameId: 0 }, ...others]) {
        const answer = answers.find((one) => one.frameId === frameId)?.result as
          { truncated?: boolean } | undefined;
        if (!answer) issues.push({ kind: 'missing_document', collector, frameId });
        else if (answer.truncated) issues.push({ kind: 'truncated_document', collector, frameId });
      }
      return answers;
    }
    const urlOf = (frameId: number, own?: string) =>
      own || (others.find((one) => one.frameId === frameId)?.result.url ?? '');
    const combined = (answers: FrameResult[]) => ({
      ...((answers.find(({ frameId }) => frameId === 0)?.result as object) ?? { nodes: [], missing: true }),
      frames: answers
        .filter(({ frameId }) => frameId !== 0)
        .map(({ frameId, result }) => ({
          frameId,
          url: urlOf(frameId, (result as { url?: string } | null)?.url),
          document: result,
        })),
    });

    if (settings.html) files['html'] = (await exec(page.swOuterHtml, [5_000_000]))?.html;
    if (settings.styledDom)
      files['dom'] = combined(await fromAll(page.swStyledDom, [{ maxNodes: share(6000) }]));
    if (settings.styles && wish.state === 'page') files['styles'] = await sheets();
    if (settings.a11y) files['a11y'] = combined(await fromAll(page.swA11yTree, [{ maxNodes: share(3000) }]));
    const texts = await fromAll(page.swVisibleText, [share(settings.textBytes)]);
    const parts = texts.map(({ frameId, result }) =>
      frameId ? `[Embedded document ${frameId}]\n${result?.text ?? ''}` : (result?.text ?? ''),
    );
    const hasText = texts.some(({ result }) => result?.text);
    files['text'] = hasText ? parts.join('\n') : frames[0]?.result.text;
    return files;
  }

  /** What the page may not read of its own sheets is read from here. */
  async function sheets(): Promise<string> {
    const own = await exec(page.swStylesheetsText, [{ maxBytes: 1_500_000 }]);
    let css = own?.css ?? '';
    for (const address of own?.missing ?? []) {
      if (css.length > 1_800_000) break;
      const text = await settling.fetchText(address, 400_000);
      if (text) css += `\n/* sheet: ${address} (fetched by worker) */\n${text}`;
    }
    return css;
  }

  function qualityOf(records: PageRecord[], issues: Issue[], url: string) {
    const sum = (read: (quality: PageRecord['quality']) => number) =>
      records.reduce((total, { quality }) => total + (quality ? read(quality) : 0), 0);
    const broken_images = sum((quality) => quality.broken_images);
    const unlabelled_canvases = sum((quality) => quality.unlabelled_canvases);
    const collector_truncated = records.some(
      ({ quality }) => quality?.collector_truncated || quality?.truncated_options > 0,
    );
    if (broken_images) report.warn(`evidence_broken_images: ${broken_images} @ ${url}`);
    if (unlabelled_canvases)
      report.warn(`evidence_canvas_without_semantics: ${unlabelled_canvases} @ ${url}`);
    if (collector_truncated || issues.length) report.warn(`evidence_incomplete: ${url}`);
    const missing = issues.filter(({ kind }) => kind === 'missing_document').length;
    return {
      documents_expected: records.length,
      text_documents: records.length - missing,
      broken_images,
      unlabelled_canvases,
      collector_truncated,
      issues,
      complete: !broken_images && !unlabelled_canvases && !collector_truncated && !issues.length,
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

  /** The only way a screen goes up. One that is too large goes once more, without what matters least. */
  async function uploadScreenSafe(
    meta: ScreenMeta,
    files: ScreenFiles,
    what: string,
  ): Promise<ScreenAnswer | undefined> {
    const upload = (given: object) => client.uploadScreen(crawl.now.captureId, given, files);
    try {
      return await upload(meta).catch(async (failure: PlatformFailure) => {
        if (!tooLarge.includes(failure.status ?? 0)) throw failure;
        const answer = await upload(slimMeta(meta));
        report.say('warn', `המטא־דאטה של מסך קוצץ כדי להיכנס למגבלת השרת (${what})`);
        return answer;
      });
    } catch (failure) {
      isTooLarge = tooLarge.includes((failure as PlatformFailure).status ?? 0);
      crawl.count('errors');
      crawl.fail(failure, `${what} upload: `, 160);
      report.say('warn', `העלאת מסך נכשלה (${what}): ${textOf(failure).slice(0, 70)}`);
      return undefined;
    }
  }

  return { captureScreen, collectAndUpload, uploadScreenSafe };
}

function fingerprintOf({ state, fingerprint, frameUrl }: ScreenWish, { title, overlay }: PageRecord): string {
  if (state === 'page') return frameUrl ? hashString(`frame:${frameUrl}`) : '';
  const selector = 'selector' in overlay ? String(overlay.selector) : '';
  return fingerprint || hashString(title + selector + state);
}

type Part = Record<string, unknown>;
const listOf = (value: unknown) => (Array.isArray(value) ? (value as Part[]) : []);

function slimMeta(meta: Record<string, unknown>): Record<string, unknown> {
  const slimTable = ({ rows, deep, ...table }: Part) => {
    const { samples: _samples, ...kept } = (deep ?? {}) as Part;
    return { ...table, rows: listOf(rows).slice(0, 4), ...(deep !== undefined && { deep: kept }) };
  };
  const slim: Record<string, unknown> = {
    ...meta,
    inline_svgs: listOf(meta['inline_svgs'])
      .slice(0, 10)
      .map(({ hash, rect }) => ({ hash, rect })),
    text: String(meta['text'] ?? '').slice(0, 2000),
    frames_meta: listOf(meta['frames_meta'])
      .slice(0, 3)
      .map((frame) => ({ ...frame, text: '', interactive: listOf(frame['interactive']).slice(0, 30) })),
    tables: listOf(meta['tables']).map(slimTable),
    collections: listOf(meta['collections']).map((one) => ({ ...one, sample_html: '' })),
    assets: listOf(meta['assets']).slice(0, 80),
  };
  const fills = listOf(meta['form_fills']);
  if (fills.length)
    slim['form_fills'] = fills.map((one) => ({ ...one, filled: listOf(one['filled']).slice(0, 12) }));
  for (const [name, most] of [
    ['jquery_handlers', 20],
    ['listeners', 20],
    ['scripts', 40],
  ] as const)
    if (name in meta) slim[name] = listOf(meta[name]).slice(0, most);
  return slim;
}
