// All calls of the slideshow maker to the platform.
import { route } from '../../../../../shared/platform-path.ts';
import { localTimeZone } from '../../../../../shared/zoned-time.ts';
import { asList, asRecord, asText } from '../../../host/index.ts';
import type { MakingContext } from '../context.ts';
import { languageOf } from '../languages.ts';
import {
  readHistoryItem,
  readHistoryPage,
  readSlide,
  readSlides,
  readSlideshow,
  type Brief,
  type Slide,
  type Slideshow,
} from './records.ts';
import { generationRequest, type GenerationMode } from './rules.ts';

interface PostRequest {
  caption: string;
  /** When to post; empty to post at once. */
  scheduledFor: string;
}

export const GENERATE = route`/api/creative-generator/generate-slideshow`;

export function slideshowRoutes(ctx: MakingContext) {
  /** The fields that every request for a changed slide needs. */
  function about(show: Slideshow, brief: Brief) {
    const language = languageOf(show.language || brief.language);
    return {
      goal: (brief.goal || show.goal).trim(),
      design_system: show.designSystem,
      visual_style: show.visualStyle || brief.visualStyle,
      content_style: show.contentStyle || brief.contentStyle,
      with_graphics: show.withGraphics ?? brief.withGraphics,
      enhanced: show.enhanced,
      text_align: show.textAlign || brief.textAlign,
      language: language.code,
      language_label: show.languageName || language.label,
      cta_url: (brief.ctaUrl || show.ctaUrl).trim(),
      cta_platforms: brief.ctaPlatforms.length ? brief.ctaPlatforms : show.ctaPlatforms,
      cta_image_data_url: brief.ctaImage,
      history_id: show.historyId || null,
    };
  }
  const ofSlide = ({ index, role, text, subtext, visual }: Slide) => ({ index, role, text, subtext, visual });

  return {
    async generate(brief: Brief, mode: GenerationMode): Promise<Slideshow> {
      const answer = asRecord(await ctx.post(GENERATE, generationRequest(brief, mode)));
      return readSlideshow({ ...answer, output_format: answer.output_format || brief.outputFormat });
    },
    async copyVoice(text: string, name: string, code: string) {
      const language = languageOf(code);
      const { voice_spec, name: given } = asRecord(
        await ctx.post(route`/api/creative-generator/clone-reference`, {
          reference_text: text,
          name,
          language: language.code,
          language_label: language.label,
        }),
      );
      return { spec: asText(voice_spec), name: asText(given) };
    },

    history: async (before?: string, limit = 30) =>
      readHistoryPage(
        await ctx.get(route`/api/creative-generator/slideshow-history?limit=${limit}&before_id=${before}`),
      ),
    historyItem: async (id: string) =>
      readHistoryItem(await ctx.get(route`/api/creative-generator/slideshow-history/${id}`)),
    callToActionPicture: async (id: string) =>
      asText(
        asRecord(await ctx.get(route`/api/creative-generator/slideshow-history/${id}/cta-image`))
          .cta_image_data_url,
      ),
    rate: (id: string, rating: 0 | 1) =>
      ctx.call('SET', route`/api/creative-generator/slideshow-history/${id}/rate`, { rating }),
    deleteItem: (id: string) => ctx.del(route`/api/creative-generator/slideshow-history/${id}`),

    writeSlide: async ({ historyId }: Slideshow, { index }: Slide, text: string, subtext: string) =>
      readSlides(
        await ctx.call('SET', route`/api/creative-generator/update-slideshow-script`, {
          history_id: historyId,
          slide_index: index,
          text,
          subtext,
        }),
      ),
    /** Changes all slides if none is given. */
    async improve({ historyId }: Slideshow, slide: Slide | undefined, instruction: string) {
      const answer = await ctx.post(route`/api/creative-generator/edit-slideshow-script`, {
        history_id: historyId,
        slide_index: slide?.index ?? null,
        instruction: instruction.trim(),
      });
      return { slides: readSlides(answer), caption: asText(asRecord(answer).caption_full) };
    },
    /** Makes the pictures of a slideshow that has only texts. An answer without slides is a failure. */
    async render({ historyId }: Slideshow): Promise<Slide[]> {
      const slides = readSlides(
        await ctx.post(route`/api/creative-generator/render-slideshow-images`, { history_id: historyId }),
      );
      if (!slides?.length) throw Object.assign(new Error('no slides'), { status: 502 });
      return slides;
    },
    async rewrite(show: Slideshow, brief: Brief, slide: Slide, note: string) {
      const { goal, design_system, cta_url, cta_platforms, cta_image_data_url, history_id, ...look } = about(
        show,
        brief,
      );
      const { index, ...own } = ofSlide(slide);
      const answer = await ctx.post(route`/api/creative-generator/regenerate-slide`, {
        goal,
        design_system,
        ...own,
        note: note.trim(),
        ...look,
        index,
        is_cta: slide.role === 'cta' || slide.index === show.slides.at(-1)?.index,
        cta_url,
        cta_platforms,
        cta_image_data_url,
        history_id,
      });
      return changed(slide, answer);
    },
    redraw: async (show: Slideshow, brief: Brief, slide: Slide) =>
      changed(
        slide,
        await ctx.post(route`/api/creative-generator/rerender-slide`, {
          ...about(show, brief),
          ...ofSlide(slide),
        }),
      ),
    async insert(show: Slideshow, brief: Brief, anchor: Slide, side: 'before' | 'after', note: string) {
      const answer = await ctx.post(route`/api/creative-generator/insert-slide`, {
        ...about(show, brief),
        anchor_index: anchor.index,
        side,
        note: note.trim(),
      });
      return { slides: readSlides(answer), isSaved: asRecord(answer).history_saved === true };
    },

    tikTok: async () => asRecord(await ctx.get(route`/api/connections/zernio-tiktok/status`)),
    tikTokSignIn: async () =>
      asText(asRecord(await ctx.get(route`/api/connections/zernio-tiktok/oauth/url`)).url),
    instagram: async () => asRecord(await ctx.get(route`/api/connections/zernio/status`)),
    instagramSignIn: async () =>
      asText(
        asRecord(await ctx.call('ASK', route`/api/connections/zernio/oauth/url`, { platform: 'instagram' }))
          .url,
      ),
    sendDraft: async (id: string, caption: string) =>
      asRecord(
        await ctx.post(route`/api/creative-generator/slideshow-history/${id}/tiktok-draft`, {
          title: '',
          description: caption,
        }),
      ),
    publishTikTok: async (id: string, { caption, scheduledFor }: PostRequest) =>
      asRecord(
        await ctx.post(route`/api/creative-generator/slideshow-history/${id}/tiktok-publish`, {
          title: '',
          description: caption,
          auto_add_music: true,
          brand_content_toggle: false,
          brand_organic_toggle: true,
          scheduled_for: scheduledFor,
          timezone: localTimeZone(),
        }),
      ),
    tikTokPost: async (id: string) =>
      asRecord(await ctx.get(route`/api/creative-generator/slideshow-history/${id}/tiktok-status`)),
    async publishInstagram(id: string, accounts: string[], { caption, scheduledFor }: PostRequest) {
      const { ok, error, targets } = asRecord(
        await ctx.post(route`/api/creative-generator/slideshow-history/${id}/social-publish`, {
          account_ids: accounts,
          title: '',
          description: caption,
          scheduled_for: scheduledFor,
          timezone: localTimeZone(),
        }),
      );
      return {
        isAccepted: ok === true,
        error: asText(error),
        targets: asList(targets).map((entry) => {
          const { account_id, display_name, status, error: why, platform_post_url } = asRecord(entry);
          return {
            name: asText(display_name) || asText(account_id),
            status: asText(status),
            error: asText(why),
            url: asText(platform_post_url),
          };
        }),
      };
    },
  };
}

/** A copy of the slide, with the fields that the platform's answer has changed. */
function changed(slide: Slide, answer: unknown) {
  const told = asRecord(answer);
  const now = readSlide({ ...told, index: told.index ?? slide.index });
  const given = Object.entries({
    role: told.role,
    text: told.text,
    subtext: told.subtext,
    visual: told.visual,
    url: told.url,
  }).flatMap(([key, value]) => (value === undefined ? [] : [[key, now[key as keyof Slide]]]));
  return { slide: { ...slide, ...Object.fromEntries(given) } as Slide, isSaved: told.history_saved === true };
}
