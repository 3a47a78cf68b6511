import { readNumber } from '../../kit/index.ts';
import type { Site } from '../records.ts';
import type { TimeClockWord } from '../words.ts';

/** The fields as typed. */
export type PlaceForm = Record<'name' | 'address' | 'radius' | 'lat' | 'lng', string>;

export const placeToForm = (site?: Site): PlaceForm => ({
  name: site?.name ?? '',
  address: site?.address ?? '',
  radius: String(site?.radius_m || 150),
  lat: String(site?.lat ?? ''),
  lng: String(site?.lng ?? ''),
});

/** Reads a coordinate. Maps write "52.520" in every language, which `readNumber` would read as thousands in some. */
function readDegrees(text: string): number | undefined {
  const degrees = Number(text.trim().replace(',', '.'));
  return text.trim() && Number.isFinite(degrees) ? degrees : undefined;
}

/** The request's body, or the key of the message that says what is wrong. A position needs both coordinates or none. */
export function placeBody(form: PlaceForm): { body: object } | { wrong: TimeClockWord } {
  const [name, address] = [form.name.trim(), form.address.trim()];
  if (!name) return { wrong: 'nameRequired' };
  const radius_m = readNumber(form.radius);
  const hasPosition = !!(form.lat.trim() || form.lng.trim());
  const [lat, lng] = [form.lat, form.lng].map((text) => (hasPosition ? readDegrees(text) : null));
  const isRadius = Number.isInteger(radius_m) && radius_m! >= 10 && radius_m! <= 10_000;
  if (!isRadius || lat === undefined || lng === undefined) return { wrong: 'errInvalid' };
  return { body: { name, address, radius_m, lat, lng } };
}
