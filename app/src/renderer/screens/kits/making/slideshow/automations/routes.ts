// All calls of the automations to the platform, except for the history of slideshows.
import { route } from '../../../../../../shared/platform-path.ts';
import { asNumber, asRecord, asText, listIn } from '../../../../host/index.ts';
import type { MakingContext } from '../../context.ts';
import type { Configuration } from './configuration.ts';
import {
  readAutomation,
  readNote,
  readReadiness,
  readRun,
  type Automation,
  type PublishOptions,
} from './records.ts';

const RUNS_AT_ONCE = 25;

export interface AutomationRequest {
  name: string;
  source_mode: 'form_mix';
  source_ids: [];
  configuration: Configuration;
  interval_minutes: number;
  timezone: string;
  approval_phone: string;
  start_now: boolean;
  destination_ids: string[];
  publish_options: PublishOptions;
}

export function automationRoutes(ctx: MakingContext) {
  return {
    readiness: async () => readReadiness(await ctx.get(route`/api/slideshow-automations/readiness`)),
    list: async () =>
      listIn(await ctx.get(route`/api/slideshow-automations`), 'automations').map(readAutomation),
    create: (request: AutomationRequest, note: string) =>
      ctx.post(route`/api/slideshow-automations`, { ...request, destination_type: 'zernio', note }),
    change: (id: string, request: AutomationRequest) =>
      ctx.patch(route`/api/slideshow-automations/${id}`, request),
    setActive: (id: string, isActive: boolean) =>
      ctx.patch(route`/api/slideshow-automations/${id}`, { status: isActive ? 'active' : 'paused' }),
    runNow: (id: string) => ctx.post(route`/api/slideshow-automations/${id}/run-now`),
    duplicate: async (id: string): Promise<Automation> =>
      readAutomation(await ctx.post(route`/api/slideshow-automations/${id}/duplicate`)),
    delete: (id: string) => ctx.del(route`/api/slideshow-automations/${id}`),
    async runs(id: string, offset: number) {
      const answer = await ctx.get(
        route`/api/slideshow-automations/${id}/runs?limit=${RUNS_AT_ONCE}&offset=${offset}`,
      );
      return { runs: listIn(answer, 'runs').map(readRun), total: asNumber(asRecord(answer).total) };
    },

    addNote: async (id: string, text: string) =>
      readNote(await ctx.post(route`/api/slideshow-automations/${id}/feedback`, { text })),
    changeNote: async (id: string, note: string, text: string) =>
      readNote(await ctx.patch(route`/api/slideshow-automations/${id}/feedback/${note}`, { text })),
    deleteNote: (id: string, note: string) =>
      ctx.del(route`/api/slideshow-automations/${id}/feedback/${note}`),

    /** Returns the picture's id; empty if the platform didn't keep it. */
    addPicture: async (file: File) =>
      asText(asRecord(await ctx.upload(route`/api/slideshow-automations/reference-assets`, file)).id),
    picture: (id: string) =>
      ctx.picture(route`/api/slideshow-automations/reference-assets/${id}`, 'image/png'),
  };
}
