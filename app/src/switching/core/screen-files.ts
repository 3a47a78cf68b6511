// Collects all files of a captured screen except its pictures: markup, styles, accessibility tree and text.
import type { ScreenFiles } from './client.ts';
import type { Crawl } from './crawl-record.ts';
import type { FrameResult, PageFunction } from './host.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { PageRecord } from './page/record/collect-page.ts';
import { issuesOf, type Issue } from './screen-evidence.ts';
import type { Settling } from './settling.ts';

export function makeScreenFiles(crawl: Crawl, { exec, execAllFrames }: PageCalls, { fetchText }: Settling) {
  /** Makes the files that describe a page and its frames. Each document gets an equal part of the limits. */
  async function gatherFiles(record: PageRecord, others: FrameResult<PageRecord>[], isPage: boolean) {
    const { settings } = crawl.now;
    const files: ScreenFiles = {};
    const issues: Issue[] = [];
    const documents = [0, ...others.map(({ frameId }) => frameId)];
    const share = (budget: number) => Math.max(1, Math.floor(budget / documents.length));
    async function fromAll<Function extends PageFunction>(func: Function, args: Parameters<Function>) {
      const answers = await execAllFrames(func, args);
      issues.push(...issuesOf(func.name, answers, documents));
      return answers;
    }

    if (settings.html) files['html'] = (await exec(page.swOuterHtml, [5_000_000]))?.html;
    if (settings.styledDom)
      files['dom'] = combined(await fromAll(page.swStyledDom, [{ maxNodes: share(6000) }]), others);
    if (settings.styles && isPage) files['styles'] = await sheets();
    if (settings.a11y)
      files['a11y'] = combined(await fromAll(page.swA11yTree, [{ maxNodes: share(3000) }]), others);
    const texts = await fromAll(page.swVisibleText, [share(settings.textBytes)]);
    const parts = texts.map(({ frameId, result }) =>
      frameId ? `[Embedded document ${frameId}]\n${result?.text ?? ''}` : (result?.text ?? ''),
    );
    files['text'] = texts.some(({ result }) => result?.text) ? parts.join('\n') : record.text;
    return { files, issues };
  }

  /** The text of the page's style sheets. If the page's own scripts may not read a sheet, the crawler loads it. */
  async function sheets(): Promise<string> {
    const own = await exec(page.swStylesheetsText, [{ maxBytes: 1_500_000 }]);
    let css = own?.css ?? '';
    for (const address of own?.missing ?? []) {
      if (css.length > 1_800_000) break;
      const text = await fetchText(address, 400_000);
      if (text) css += `\n/* sheet: ${address} (fetched by worker) */\n${text}`;
    }
    return css;
  }

  return { gatherFiles };
}

/** Joins what was collected from the page and from its frames. */
function combined(answers: FrameResult[], others: FrameResult<PageRecord>[]) {
  const top = answers.find(({ frameId }) => frameId === 0)?.result as object | null | undefined;
  const urlOf = (frameId: number) => others.find((one) => one.frameId === frameId)?.result.url ?? '';
  const frames = answers.filter(({ frameId }) => frameId !== 0);
  return {
    ...(top ?? { nodes: [], missing: true }),
    frames: frames.map(({ frameId, result }) => ({
      frameId,
      url: (result as { url?: string } | null)?.url || urlOf(frameId),
      document: result,
    })),
  };
}
