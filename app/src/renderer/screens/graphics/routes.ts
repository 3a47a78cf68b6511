// All calls of the studio to the platform.
import { route } from '../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../host/index.ts';
import type { MakingContext } from '../kits/making/index.ts';
import { languageOf } from '../kits/making/index.ts';
import { directionOf, withDirection } from './prompts.ts';
import type { Brief, Workspace } from './records.ts';
import { MODEL, referenceTypeOf, targetOf, vibeOf } from './tables.ts';
import { readWorkspace } from './workspace.ts';

interface ImageRequest {
  prompt: string;
  /** The picture to start from, in at most one of these forms; `dataUrls` only in a bulk run. */
  source: { dataUrl?: string; url?: string; dataUrls?: string[] };
  language: string;
  /** Whether the image is one of many, about which the platform sends no email. */
  isQuiet: boolean;
}

export function graphicsRoutes(ctx: MakingContext) {
  return {
    usage: () => ctx.get(route`/api/creative-generator/usage`),
    analyze: (url: string) => ctx.call('ASK', route`/api/creative-generator/analyze-landing`, { url }),
    /** Returns the id under which the platform keeps the picture. */
    async keepReference(file: File) {
      const { id } = asRecord(await ctx.upload(route`/api/slideshow-automations/reference-assets`, file));
      if (!asText(id)) throw new Error('no id');
      return asText(id);
    },
    conceptStream: (brief: Brief, count: number, onEvent: (name: string, data: unknown) => void) =>
      ctx.stream(
        'POST',
        route`/api/creative-generator/generate-blocks/stream`,
        conceptRequest(brief, count),
        onEvent,
      ),
    concepts: (brief: Brief, count: number) =>
      ctx.post(route`/api/creative-generator/generate-blocks`, conceptRequest(brief, count)),
    makeImage: ({ prompt, source, language, isQuiet }: ImageRequest) =>
      ctx.post(route`/api/creative-generator/generate-image`, {
        prompt,
        model: MODEL,
        ...sentSource(source),
        language,
        suppress_result_email: isQuiet,
      }),

    planBulk: (request: Record<string, unknown>) =>
      ctx.post(route`/api/creative-generator/batch-plan`, request),

    async workspace(): Promise<{ revision: number; saved?: Workspace }> {
      const { state, revision, references } = asRecord(
        await ctx.get(route`/api/creative-generator/workspace`),
      );
      return { revision: Number(revision) || 0, saved: state ? readWorkspace(state, references) : undefined };
    },
    async saveWorkspace(revision: number, state: unknown) {
      const answer = await ctx.put(route`/api/creative-generator/workspace`, { revision, state });
      return Number(asRecord(answer).revision) || 0;
    },
  };
}

const sentSource = ({ dataUrl, url, dataUrls }: ImageRequest['source']) =>
  dataUrls
    ? {
        source_image_data_url: dataUrls[0] ?? null,
        source_image_data_urls: dataUrls.length > 1 ? dataUrls : null,
      }
    : { source_image_data_url: dataUrl || null, source_image_url: url || null };

function conceptRequest(form: Brief, count: number) {
  const language = languageOf(form.language);
  const target = targetOf(form.target);
  const reference = referenceTypeOf(form.referenceType);
  const vibe = vibeOf(form.vibe, form.customVibe);
  return {
    goal: withDirection(form.goal, directionOf(form)),
    count,
    language: language.code,
    language_label: language.english,
    target: target.id,
    target_label: target.label,
    target_ratio: target.ratio,
    target_direction: target.direction,
    reference_type: reference.id,
    reference_label: reference.label,
    reference_prompt_lead: reference.promptLead,
    vibe: vibe.id,
    vibe_label: vibe.label,
    vibe_description: vibe.description,
    vibe_default_line: '',
    example: '',
  };
}

export interface SitePicture {
  url: string;
  label: string;
  recommended: boolean;
}

/** The pictures of an analyzed page, without duplicates. */
export function sitePictures(answer: unknown): SitePicture[] {
  const { image_candidates, image_urls } = asRecord(answer);
  const found = new Map<string, SitePicture>();
  for (const entry of [...asList(image_candidates), ...asList(image_urls)]) {
    const { url = entry, label, recommended } = asRecord(entry);
    const address = asText(url).trim();
    if (address && !found.has(address))
      found.set(address, { url: address, label: asText(label), recommended: recommended === true });
  }
  return [...found.values()].slice(0, 24);
}
