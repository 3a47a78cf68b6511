// The latest screens that the platform has stored, each with a small picture, for the panel “Rebuild an app”.
import { SCREEN_KINDS, type CapturedScreen, type CaptureVisual } from '../shared/records/capture.ts';

const MOST_SCREENS = 12;
export const MOST_IMAGE = 120_000;

const text = (value: unknown, most = 180) =>
  (typeof value === 'string' || typeof value === 'number' ? String(value) : '').slice(0, most);
const count = (value: unknown) => Math.min(100_000, Math.max(0, Math.trunc(Number(value)) || 0));

/** An address to show to the owner, without query and fragment, which may contain sign-ins and records. */
export function displayUrl(address: unknown): string {
  const url = URL.canParse(text(address, Infinity)) ? new URL(text(address, Infinity)) : null;
  return url && /^https?:$/.test(url.protocol) ? (url.origin + url.pathname).slice(0, 500) : '';
}

function screenOf(given: unknown): CapturedScreen {
  const { id, parent, title, url, kind, tables, forms, at, image } = Object(given) as Record<string, unknown>;
  const picture = text(image, Infinity);
  const isPicture = picture.length <= MOST_IMAGE && /^data:image\/jpeg;base64,[A-Za-z0-9+/=]*$/.test(picture);
  return {
    id: text(id),
    parent: text(parent),
    title: text(title),
    url: displayUrl(url),
    kind: SCREEN_KINDS.find((one) => one === kind) ?? 'page',
    tables: count(tables),
    forms: count(forms),
    at: Number.isFinite(at) ? Math.max(0, at as number) : 0,
    image: isPicture ? picture : '',
  };
}

export function restoreVisual(saved?: unknown): CaptureVisual {
  const { capture_id, screens } = Object(saved) as Record<string, unknown>;
  const list = Array.isArray(screens) ? screens : [];
  return { capture_id: text(capture_id), screens: list.slice(-MOST_SCREENS).map(screenOf) };
}

export function recordScreen(
  { capture_id, screens }: CaptureVisual,
  captureId: string,
  id: string,
  meta: Record<string, unknown>,
  image: string,
): CaptureVisual {
  const lengthOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);
  const added = screenOf({
    ...{ id, parent: meta['parent_screen_id'], title: meta['title'], url: meta['url'], kind: meta['state'] },
    ...{ tables: lengthOf(meta['tables']), forms: lengthOf(meta['forms']), at: meta['captured_at'], image },
  });
  const before = capture_id === captureId ? screens.filter((one) => one.id !== added.id) : [];
  return { capture_id: captureId, screens: [...before, added].slice(-MOST_SCREENS) };
}
