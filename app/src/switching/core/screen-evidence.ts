// Judges how complete the data about a screen is, so that the owner is warned of missing or shortened parts.
import type { FrameResult } from './host.ts';
import type { page } from './page-calls.ts';
import type { PageRecord } from './page/record/collect-page.ts';

export interface Issue {
  kind: string;
  count?: number;
  collector?: string;
  frameId?: number;
}

const TEXT: keyof typeof page = 'swVisibleText';

/** Counts the frames that are on the page but from which nothing could be collected. */
export function absentDocuments(records: PageRecord[]): Issue[] {
  const named = records.reduce((sum, { frames }) => sum + frames.length, 0);
  const count = named + 1 - records.length;
  return count > 0 ? [{ kind: 'embedded_documents_unavailable', count }] : [];
}

/** The documents from which one collecting function (`collector`) got nothing, or more than it could keep. */
export function issuesOf(collector: string, answers: FrameResult[], documents: number[]): Issue[] {
  return documents.flatMap((frameId) => {
    const answer = answers.find((one) => one.frameId === frameId)?.result as { truncated?: boolean } | null;
    if (!answer) return [{ kind: 'missing_document', collector, frameId }];
    return answer.truncated ? [{ kind: 'truncated_document', collector, frameId }] : [];
  });
}

export function qualityOf(records: PageRecord[], issues: Issue[]) {
  const sum = (read: (quality: PageRecord['quality']) => number) =>
    records.reduce((total, { quality }) => total + (quality ? read(quality) : 0), 0);
  const broken_images = sum((quality) => quality.broken_images);
  const unlabelled_canvases = sum((quality) => quality.unlabelled_canvases);
  const collector_truncated = records.some(
    ({ quality }) => quality?.collector_truncated || quality?.truncated_options > 0,
  );
  const textless = issues.filter(({ kind, collector }) => kind === 'missing_document' && collector === TEXT);
  return {
    documents_expected: records.length,
    text_documents: records.length - textless.length,
    broken_images,
    unlabelled_canvases,
    collector_truncated,
    issues,
    complete: !broken_images && !unlabelled_canvases && !collector_truncated && !issues.length,
  };
}

export function warningsOf(quality: ReturnType<typeof qualityOf>, url: string): string[] {
  const { broken_images, unlabelled_canvases, collector_truncated, issues } = quality;
  return [
    ...(broken_images ? [`evidence_broken_images: ${broken_images} @ ${url}`] : []),
    ...(unlabelled_canvases ? [`evidence_canvas_without_semantics: ${unlabelled_canvases} @ ${url}`] : []),
    ...(collector_truncated || issues.length ? [`evidence_incomplete: ${url}`] : []),
  ];
}

/** Whether a page is for signing in: it asks for a password and has little other text. */
export const looksLikeSignIn = ({ forms, text }: PageRecord) =>
  text.length < 1500 &&
  forms.some((form) =>
    (form as { fields: { type: string }[] }).fields.some(({ type }) => type === 'password'),
  );
