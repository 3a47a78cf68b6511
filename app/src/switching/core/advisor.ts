// Asks the platform for advice on a capture: which of the waiting screens matter most, and at the end which screens are
// missing. The advice may only sort the queue, because it is based on untrusted text of the captured application.
import type { CaptureClient } from './client.ts';
import type { Crawl } from './crawl-record.ts';
import type { Fields } from './host.ts';
import type { Report } from './report.ts';
import { normalizeUrl } from './url-identity.ts';

const UNSCORED = 50;
const recordOf = (value: unknown) => Object(value) as Fields;
const listOf = (value: unknown) => (Array.isArray(value) ? (value as unknown[]).map(recordOf) : []);
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export type Advisor = ReturnType<typeof makeAdvisor>;

export function makeAdvisor(crawl: Crawl, client: CaptureClient, report: Report) {
  const ask = (question: 'plan' | 'audit') => client.advise(crawl.now.captureId, question).catch(() => null);

  async function consultAdvisor() {
    const record = crawl.now;
    const { settings, stats } = record;
    const screens = stats.screens ?? 0;
    const isDue = screens - record.lastAdviceAt >= settings.adviseEveryScreens;
    if (!settings.advisor || !isDue || !record.queue.length) return;
    record.lastAdviceAt = screens;
    const answer = await ask('plan');
    if (crawl.record !== record) return; // the capture has ended while the advisor was answering
    const { queue } = record;
    const { available, plan, error } = recordOf(answer);
    if (!available || !plan) {
      const why = textOf(error).slice(0, 60);
      return report.say('advice', `היועץ לא זמין${why && `: ${why}`}`);
    }
    const { order, reasoning, stop } = recordOf(plan);
    const scores = new Map<string, number>();
    for (const { id, score } of listOf(order))
      if (/^[ut]:/.test(textOf(id))) scores.set(textOf(id).slice(2), Number(score) || 0);
    if (!scores.size) return;
    const scoreOf = (url: string) => scores.get(normalizeUrl(url).template) ?? UNSCORED;
    const before = queue.map(({ url }) => url);
    queue.sort((one, other) => one.depth - other.depth || scoreOf(other.url) - scoreOf(one.url));
    const moved = queue.filter(({ url }, at) => url !== before[at]).length;
    record.advice = { at: Date.now(), reasoning: textOf(reasoning), stop: Boolean(stop), moved };
    report.say('advice', `היועץ מיין מחדש ${moved} יעדים: ${textOf(reasoning).slice(0, 90)}`);
    await crawl.save();
  }

  async function finalAudit() {
    if (!crawl.now.settings.advisor) return;
    const { available, answer } = recordOf(await ask('audit'));
    if (!available) return;
    const { system_kind, verdict, missing } = recordOf(answer);
    const areas = listOf(missing).slice(0, 20);
    crawl.now.audit = { system_kind: textOf(system_kind), verdict: textOf(verdict), missing: areas };
    const names = areas.slice(0, 3).map(({ what }) => textOf(what));
    const says = areas.length
      ? `היועץ מצא ${areas.length} אזורים שכנראה לא נסרקו: ${names.join(', ')}`
      : 'היועץ: הסריקה נראית שלמה למערכת מסוג זה';
    report.say('advice', says);
  }

  return { consultAdvisor, finalAudit };
}
