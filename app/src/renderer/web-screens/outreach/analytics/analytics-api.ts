// Calls to the platform for the marketing reports.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';
import type { TableSort } from '../../kit/index.ts';
import type { Requester } from '../requests.ts';
import type { ExplorerQuery } from './explorer-columns.ts';
import type { Period } from './report-period.ts';

export const METRICS = ['messages', 'sent', 'delivered', 'read', 'failed', 'opened', 'clicked'] as const;
type Metrics = Record<(typeof METRICS)[number], number>;

const PAGE = 50;

const readMetrics = (value: unknown) =>
  Object.fromEntries(METRICS.map((key) => [key, asNumber(asRecord(value)[key])])) as Metrics;

export type MetricsRow = ReturnType<typeof readRow>;

const readRow = (value: unknown) => ({
  ...texts(value, 'id', 'name', 'day', 'channel'),
  ...readMetrics(value),
});

const readNamed = (answer: unknown, key: string) =>
  asList(asRecord(answer)[key]).map((one) => texts(one, 'id', 'name'));

export function analyticsApi(request: Requester) {
  const explore = async (
    { view, period: { start, end }, page, filters }: ExplorerQuery,
    export_csv?: 'true',
  ) => {
    const { channel, campaign_id, workflow_id, automation, url, evidence_source, namespace } = filters;
    const event_type = view === 'links' ? 'click' : filters.event_type;
    const offset = page * PAGE;
    return asRecord(
      await request(
        view === 'events' || view === 'links'
          ? route`/api/audience/analytics/explore?start=${start}&end=${end}&view=${view}&offset=${offset}&limit=${PAGE}&channel=${channel}&campaign_id=${campaign_id}&automation=${automation}&url=${url}&evidence_source=${evidence_source}&namespace=${namespace}&event_type=${event_type}&export_csv=${export_csv}`
          : view === 'flows' || view === 'goals'
            ? route`/api/audience/analytics/explore?start=${start}&end=${end}&view=${view}&offset=${offset}&limit=${PAGE}&workflow_id=${workflow_id}&export_csv=${export_csv}`
            : view === 'conversions'
              ? route`/api/audience/analytics/explore?start=${start}&end=${end}&view=${view}&offset=${offset}&limit=${PAGE}&campaign_id=${campaign_id}&export_csv=${export_csv}`
              : route`/api/audience/analytics/explore?start=${start}&end=${end}&view=${view}&offset=${offset}&limit=${PAGE}&export_csv=${export_csv}`,
      ),
    );
  };

  return {
    async metrics({ start, end }: Period, channel: string, page: number, { key, direction }: TableSort) {
      const answer = asRecord(
        await request(
          route`/api/audience/analytics?start=${start}&end=${end}&channel=${channel}&offset=${page * PAGE}&sort=${key}&direction=${direction}`,
        ),
      );
      const rows = (name: string) => asList(answer[name]).map(readRow);
      return {
        totals: readMetrics(answer.totals),
        ...{ daily: rows('daily'), campaigns: rows('campaigns'), channels: rows('channels') },
        count: asNumber(answer.count),
      };
    },
    async explore(query: ExplorerQuery) {
      const { totals, rows, count, next_offset, money } = await explore(query);
      return {
        totals: asRecord(totals),
        rows: asList(rows).map(asRecord),
        count: asNumber(count),
        hasMore: next_offset !== null && next_offset !== undefined,
        money: asList(money).map((one) => texts(one, 'currency', 'net', 'purchases', 'refunds')),
      };
    },
    /** The page that `explore` returns, as CSV text from the platform. */
    exportPage: async (query: ExplorerQuery) => asText((await explore(query, 'true')).csv),
    campaigns: async () => readNamed(await request(route`/api/audience/campaigns?limit=100`), 'campaigns'),
    workflows: async () => readNamed(await request(route`/api/audience/workflows`), 'workflows'),
  };
}
