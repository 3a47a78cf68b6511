// The choices of a brief. The English texts here are for the model; the texts for the owner are in `words/`.

export const MODEL = 'gpt-image-1.5';
/** The price of an image in credits, for display. The platform charges it, and tells how many credits are left. */
export const COST = 1;
export const MAX_BLOCKS = 8;
export const DEFAULT_BLOCKS = 4;
export const MAX_BATCH = 100;
export const DEFAULT_BATCH = 10;

/** Names for concepts that arrive without a name. */
export const ANGLES = ['Pain', 'Outcome', 'Gap', 'Action', 'Proof', 'Hook', 'Trust', 'Offer'];

export const TARGETS = [
  {
    id: 'facebook_ads',
    label: 'Facebook Ad',
    short: 'Facebook',
    ratio: '1:1',
    direction:
      'Square performance-ad composition, clear message, strong text hierarchy, built for feed and retargeting.',
  },
  {
    id: 'youtube_thumbnail',
    label: 'YouTube Thumbnail',
    ratio: '16:9',
    direction:
      'Wide YouTube-thumbnail frame, expressive focal subject, large readable headline, high contrast.',
  },
  {
    id: 'instagram_story',
    label: 'Instagram Story / Reel',
    ratio: '9:16',
    direction:
      'Vertical mobile-first story creative, strong central subject, safe top and bottom margins, one short readable text line.',
  },
  {
    id: 'instagram_carousel',
    label: 'Instagram Carousel',
    short: 'Instagram',
    ratio: '4:5',
    direction: 'Scroll-stopping first carousel slide, clean design, space for one short clear line of copy.',
  },
  {
    id: 'whatsapp_status',
    label: 'WhatsApp Status',
    ratio: '9:16',
    direction:
      'Vertical WhatsApp Status creative, personal and direct, readable on a phone, with generous margins and clear call-to-action energy.',
  },
  {
    id: 'whatsapp_message',
    label: 'WhatsApp Message',
    short: 'WhatsApp',
    ratio: '1:1',
    direction:
      'Compact shareable creative for WhatsApp chats, simple visual hierarchy, friendly direct-response tone, readable in a small preview.',
  },
  {
    id: 'tiktok_reel',
    label: 'TikTok / Reels Ad',
    short: 'TikTok',
    ratio: '9:16',
    direction:
      'Vertical short-form video cover frame, bold mobile composition, creator-native energy, simple hook text.',
  },
  {
    id: 'linkedin_feed',
    label: 'LinkedIn Feed Ad',
    short: 'LinkedIn',
    ratio: '4:5',
    direction:
      'Professional feed creative for B2B audiences, credible visual language, clear business outcome, restrained high-trust layout.',
  },
  {
    id: 'google_display',
    label: 'Google Display Banner',
    ratio: '16:9',
    direction:
      'Horizontal display-ad composition, concise headline, strong product or brand anchor, readable at small banner sizes.',
  },
  {
    id: 'website_hero',
    label: 'Website Hero Visual',
    ratio: '16:9',
    direction:
      'Wide hero-section visual, premium product-page composition, room for headline overlay and clear first-viewport impact.',
  },
] as const;

export const REFERENCE_TYPES = [
  { id: 'character', label: 'Person', promptLead: 'Use the person in the reference image' },
  { id: 'product', label: 'Product', promptLead: 'Use the product in the reference image' },
  { id: 'place', label: 'Place', promptLead: 'Use the place in the reference image' },
  { id: 'brand', label: 'Brand', promptLead: 'Use the brand identity from the reference image' },
  { id: 'screen', label: 'Screen', promptLead: 'Use the screen from the reference image' },
  { id: 'other', label: 'Other', promptLead: 'Use the attached image as a visual reference' },
] as const;

export const VIBES = [
  {
    id: 'fomo',
    label: 'FOMO',
    description: 'A closing opportunity window: the viewer should feel that it is now or too late.',
  },
  {
    id: 'urgency',
    label: 'Urgency',
    description: 'Deadline pressure that asks for a decision in the near term, act now.',
  },
  {
    id: 'social_proof',
    label: 'Social Proof',
    description: 'Momentum and community: everyone is already moving, and the viewer wants to join.',
  },
  {
    id: 'authority',
    label: 'Authority',
    description: 'Expert confidence, leadership and trusted guidance.',
  },
  {
    id: 'transformation',
    label: 'Transformation',
    description: 'Before and after, with visible progress and a clear outcome.',
  },
  {
    id: 'curiosity',
    label: 'Curiosity',
    description: 'A question, a hidden mechanism or an open loop that asks to be resolved.',
  },
  { id: 'premium', label: 'Premium', description: 'Elegant, exact, calm and high-end.' },
  {
    id: 'contrarian',
    label: 'Contrarian',
    description: 'A surprising angle that challenges what the audience assumes.',
  },
  { id: 'playful', label: 'Playful', description: 'Light, witty and colorful, with a smile in it.' },
  { id: 'warm', label: 'Warm', description: 'Personal, close and kind, in soft natural light.' },
  { id: 'minimal', label: 'Minimal', description: 'One idea, much empty space and few words.' },
  { id: 'bold', label: 'Bold', description: 'Strong contrast, large type and a fearless tone.' },
  { id: 'other', label: 'Custom', description: '' },
] as const;

export type Target = (typeof TARGETS)[number];

/** Finds a placement by its id. For an unknown id, this function and the next two return the first of their list. */
export const targetOf = (id: string) => TARGETS.find((one) => one.id === id) ?? TARGETS[0];
export const referenceTypeOf = (id: string) =>
  REFERENCE_TYPES.find((one) => one.id === id) ?? REFERENCE_TYPES[0];

/** Finds a mood by its id. For a custom mood, the owner's text is the description. */
export function vibeOf(id: string, custom: string): { id: string; label: string; description: string } {
  const vibe = VIBES.find((one) => one.id === id) ?? VIBES[0];
  return vibe.id === 'other' ? { ...vibe, description: custom.trim() } : vibe;
}
