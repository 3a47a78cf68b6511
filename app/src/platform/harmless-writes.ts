/** What is posted and may be posted again without a word: it changes nothing that the owner would find twice. */
import { isRoute } from '../shared/platform-path.ts';

/** The app's own loops know by themselves what was done. */
const OWN_LOOPS = ['/api/desktop/', '/api/switching/'];

/**
 * They read, reckon or suggest, tell the platform what was seen, or move what the owner watches live. What costs credits
 * isn't among them.
 */
const ONLY_ANSWER = [
  '/api/agents/core/speak',
  '/api/agents/generate',
  '/api/agents/manager',
  '/api/agents/setup-wizard/turn',
  '/api/agents/{agent}/browser/input',
  '/api/agents/{agent}/runs/{run}/context-ack',
  '/api/audience/activity/client-events',
  '/api/audience/contacts/preview',
  '/api/audience/contacts/query',
  '/api/audience/data/preview',
  '/api/audience/email/preview',
  '/api/audience/templates/preview',
  '/api/audience/workflows/validate',
  '/api/auth/billing/track',
  '/api/avatars/readiness',
  '/api/content/check',
  '/api/content/cta/check',
  '/api/contracts/envelopes/{id}/analysis',
  '/api/contracts/files/{file}/field-suggestions',
  '/api/contracts/templates/{id}/bulk-preview',
  '/api/contracts/workspaces/{wid}/evidence.zip',
  '/api/contracts/workspaces/{wid}/mail-preview',
  '/api/contracts/workspaces/{wid}/option-list-import',
  '/api/contracts/workspaces/{wid}/validate',
  '/api/creative-generator/analyze-landing',
  '/api/domain-purchases/search',
  '/api/event-connections/{connection}/preview',
  '/api/kb/notebooks/{notebook}/access-ping',
  '/api/kb/notebooks/{notebook}/documents/duplicate-check',
  '/api/kb/notebooks/{notebook}/documents/{document}/redaction/recommend',
  '/api/kb/notebooks/{notebook}/query',
  '/api/kb/notebooks/{notebook}/redaction/scan',
  '/api/video-studio/quote',
  '/api/voice-campaigns/estimate',
  '/api/voice-flows/profiles/{profile}/connections/preview',
  '/api/voice-flows/validate',
  '/api/voice-studio/direction',
  '/api/voice-studio/quote',
  '/api/voice/log',
  '/api/voice/meeting/tts',
];

/** They begin a sign-in, a payment or a code that the owner has yet to go through with. */
const ONLY_BEGIN = [
  '/api/agent-connect/start',
  '/api/agents/core/live-ticket',
  '/api/agents/whatsapp/verify/start',
  '/api/audience/email/gmail/connect',
  '/api/auth/billing/cancel-subscription',
  '/api/auth/billing/checkout',
  '/api/auth/billing/credit-checkout',
  '/api/auth/billing/portal',
  '/api/auth/login',
  '/api/auth/logout',
  '/api/auth/mfa/enroll/start',
  '/api/avatars/minutes/checkout',
  '/api/avatars/minutes/portal',
  '/api/connections/apps/{slug}/connect',
  '/api/connections/gmail/connect',
  '/api/connections/zernio/oauth/cancel',
  '/api/connections/zernio/oauth/url',
  '/api/connections/zernio/slots/checkout',
  '/api/content/notifications/phone/start',
  '/api/domain-purchases/checkout',
  '/api/email-verification/send-code',
  '/api/video-studio/credits/checkout',
  '/api/voice-calls/wallet/auto-recharge/setup',
  '/api/voice-calls/wallet/checkout',
  '/api/voice/session',
];

/** Files that only the next call uses, and pieces of one that is looked for before it is sent. */
const ONLY_FILES = [
  '/api/agents/{agent}/attach',
  '/api/avatars/image',
  '/api/content/chat/files',
  '/api/content/items/{item}/uploads',
  '/api/contracts/workspaces/{wid}/files',
  '/api/kb/notebooks/{notebook}/upload',
  '/api/kb/notebooks/{notebook}/upload-chunk',
  '/api/slideshow-automations/reference-assets',
  '/api/tandrel/attachments',
  '/api/video-studio/upload-ref',
];

/** They say how something is to be from now on, so that the next one is another wish or leaves the same behind. */
const ONLY_SET = [
  '/api/agents/permissions-matrix',
  '/api/agents/tasks/{id}/reactivate',
  '/api/agents/whatsapp/verify/check',
  '/api/agents/{agent}/browser/takeover',
  '/api/agents/{agent}/conversations/{conversation}/rewind',
  '/api/agents/{agent}/conversations/{conversation}/rewind/restore',
  '/api/agents/{agent}/runs/{run}/cancel',
  '/api/agents/{agent}/tasks/{id}/stop',
  '/api/agents/{agent}/whatsapp/link-owner',
  '/api/appfiles',
  '/api/apps/{app}/email-provider/ses/enabled',
  '/api/apps/{app}/share/link',
  '/api/apps/{app}/subdomain',
  '/api/auth/language',
  '/api/connections/connectors/{provider}/disconnect',
  '/api/connections/secrets/{id}/restore',
  '/api/connections/secrets/{id}/revoke',
  '/api/connections/secrets/{id}/rotate',
  '/api/connections/zernio/disconnect',
  '/api/content/inbox/comments/hide',
  '/api/contracts/envelopes/{id}/archive',
  '/api/contracts/templates/{id}/archive',
  '/api/creative-generator/slideshow-history/{id}/rate',
  '/api/creative-generator/update-slideshow-script',
  '/api/generate/job/{job}/cancel',
  '/api/video-studio/bfl-key',
  '/api/video-studio/campaign/{campaign}/concept-status',
  '/api/video-studio/fal-key',
  '/api/video-studio/ref-media',
];

const WITHOUT_EFFECT = [...ONLY_ANSWER, ...ONLY_BEGIN, ...ONLY_FILES];
/** A test holds each against the routes in use. */
export const HARMLESS_ROUTES = [...WITHOUT_EFFECT, ...ONLY_SET];

const isAmong = (routes: string[], path: string) => routes.some((named) => isRoute(named, path));

export const isOwnLoop = (path: string) => OWN_LOOPS.some((start) => path.startsWith(start));

/** Of a call that doesn't say so itself. */
export function usualEffect(method: string | undefined, path: string) {
  if (isAmong(WITHOUT_EFFECT, path)) return 'none';
  return method === 'POST' && !isAmong(ONLY_SET, path) ? 'new' : 'same';
}
