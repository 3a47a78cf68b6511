// The areas of the practice platform. Each area is a folder whose `area.ts` exports `open(ground)`, and a row with the
// folder's name here, in alphabetical order. An area is loaded at the first request to one of its paths.
//
// An area provides routes, controls for tests (`await platform.area(name)`) and a section of the control page. Its
// state lives inside `open`, so that `platform.reset()` renews it. `ground.shared(openStore)` is for a store that
// several areas need, a `library` from `libraries/` for a list that is the same for all owners.
import type { Ground } from './ground.ts';
import type { AreaRow } from './server/area.ts';

export const areas = {
  'account-security': {
    paths: ['/api/auth/security', '/api/auth/mfa', '/api/auth/sessions'],
    load: () => import('./account-security/area.ts'),
  },
  'agent-card': { paths: ['/api/agents'], load: () => import('./agent-card/area.ts') },
  'agent-permissions': {
    paths: ['/api/agents/permissions-matrix', '/api/system-grants'],
    load: () => import('./agent-permissions/area.ts'),
  },
  'api-keys': { paths: ['/api/auth/api-keys'], load: () => import('./api-keys/area.ts') },
  'app-hub': { paths: ['/api/apphub'], load: () => import('./app-hub/area.ts') },
  apps: { paths: ['/api/apps', '/apps', '/gallery', '/my-apps', '/p'], load: () => import('./apps/area.ts') },
  audience: {
    paths: ['/api/audience', '/api/event-connections', '/api/agents/setup-wizard', '/audiences'],
    load: () => import('./outreach/area.ts'),
  },
  avatars: {
    paths: ['/api/avatars', '/avatar', '/rivedo-personas', '/practice/avatars'],
    load: () => import('./avatars/area.ts'),
  },
  billing: {
    paths: [
      '/api/auth/plans',
      '/api/auth/credit-packs',
      '/api/auth/billing',
      '/api/auth/billing-history',
      '/api/auth/change-plan',
    ],
    load: () => import('./billing/area.ts'),
  },
  brain: {
    paths: [
      '/api/kb',
      '/api/meetings',
      '/api/connections/google-drive/files',
      '/api/connections/google-drive/import',
      '/api/connections/google-drive/imports',
    ],
    load: () => import('./brain/area.ts'),
  },
  calling: {
    paths: ['/api/voice-campaigns', '/practice/call-lists'],
    load: () => import('./calling/area.ts'),
  },
  captures: { paths: ['/api/switching', '/switching'], load: () => import('./captures/area.ts') },
  composer: {
    paths: [
      '/api/agents/{agent}/model-choice',
      '/api/agents/{agent}/notebooks',
      '/api/agents/{agent}/common-actions',
      '/api/agents/connections-overview',
      '/api/desktop/composer-suggest',
    ],
    load: () => import('./composer/area.ts'),
  },
  connections: {
    paths: [
      '/api/waba-onboarding',
      '/api/connections/imap',
      '/api/connections/zernio',
      '/api/connections/google-drive',
      '/api/connections/facebook',
      '/api/connections/make',
      '/api/agents/{agent}/social-accounts',
    ],
    load: () => import('./connections/area.ts'),
  },
  contracts: {
    paths: ['/api/contracts', '/api/contracts-public', '/sign', '/request', '/practice/papers'],
    load: () => import('./contracts/area.ts'),
  },
  core: {
    paths: [
      '/api/agents/core',
      '/api/agents/work-mode',
      '/api/agents/opening-questions',
      '/api/agents/business-systems',
      '/api/agents/business-number',
      '/api/uploads/core',
      '/practice/core',
    ],
    load: () => import('./core/area.ts'),
  },
  documents: { paths: ['/api/agents/files/documents'], load: () => import('./documents/area.ts') },
  'domain-purchases': {
    paths: ['/api/domain-purchases'],
    load: () => import('./domain-purchases/area.ts'),
  },
  'test-routes': {
    paths: ['/api/practice', '/api/contracts/echo', '/api/audience/echo', '/api/generate/practice-events'],
    load: () => import('./test-routes/area.ts'),
  },
  'email-sending': {
    paths: [
      '/api/apps/{app}/email-provider',
      '/api/email-verification',
      '/api/integrations-config/gmail',
      '/profile',
    ],
    load: () => import('./email-sending/area.ts'),
  },
  films: {
    paths: [
      '/api/uploads/films',
      '/api/uploads/plans',
      '/api/desktop/video/words',
      '/practice/films',
      '/practice/encoder',
    ],
    load: () => import('./films/area.ts'),
  },
  graphics: { paths: ['/api/creative-generator'], load: () => import('./graphics/area.ts') },
  ideas: { paths: ['/api/ideas'], load: () => import('./ideas/area.ts') },
  libraries: { paths: [], load: () => import('./libraries/area.ts') },
  'live-team': {
    paths: [
      '/agents-live',
      '/agents',
      '/login',
      '/upgrade',
      '/connections',
      '/api/agents/team-templates',
      '/api/agents/spin-up-team',
    ],
    load: () => import('./live-team/area.ts'),
  },
  mailbox: {
    paths: ['/api/agents/mailbox', '/api/agents/{agent}/mailbox'],
    load: () => import('./mailbox/area.ts'),
  },
  'mcp-access': {
    paths: ['/api/auth/mcp-tokens', '/api/mcp'],
    load: () => import('./connect-to-ai/area.ts'),
  },
  media: {
    paths: [
      '/api/uploads',
      '/api/agent-media',
      '/api/agent-artifacts',
      '/api/agents/files',
      '/api/agents/core',
      '/api/voice',
      '/practice/files',
    ],
    load: () => import('./media/area.ts'),
  },
  pages: {
    paths: [
      '/practice/pages',
      '/practice/website',
      '/practice/orders',
      '/apps/{app}/editor',
      '/credit-usage',
    ],
    load: () => import('./pages/area.ts'),
  },
  phone: {
    paths: ['/api/voice-calls', '/api/voice-flows/numbers', '/api/voice-flows/live-calls'],
    load: () => import('./phone/area.ts'),
  },
  releases: {
    paths: ['/api/desktop/releases', '/downloads/desktop'],
    load: () => import('./releases/area.ts'),
  },
  secrets: { paths: ['/api/connections/secrets'], load: () => import('./secrets/area.ts') },
  'slideshow-automations': {
    paths: ['/api/slideshow-automations'],
    load: () => import('./slideshow-automations/area.ts'),
  },
  slideshows: { paths: ['/api/creative-generator'], load: () => import('./slideshows/area.ts') },
  social: { paths: ['/api/content'], load: () => import('./social/area.ts') },
  spending: {
    paths: ['/api/agents/spend-log', '/api/agents/credits', '/api/agents/budgets', '/api/referral'],
    load: () => import('./credits-and-budgets/area.ts'),
  },
  'standing-work': {
    paths: [
      '/api/agents/{agent}/triggers',
      '/practice/triggers',
      '/api/agents/org-goals',
      '/api/agents/{agent}/goals',
      '/api/agents/skills',
      '/api/agents/flows',
      '/api/agents/{agent}/flows',
      '/api/agents/operations',
    ],
    load: () => import('./standing-work/area.ts'),
  },
  studio: {
    paths: [
      '/api/templates',
      '/api/session',
      '/api/generate',
      '/api/appfiles',
      '/api/snapshots',
      '/api/revert',
      '/api/revert-undo',
    ],
    load: () => import('./app-builder/area.ts'),
  },
  support: { paths: ['/api/auth/support'], load: () => import('./support/area.ts') },
  systems: {
    paths: ['/api/apps/systems-dashboard', '/api/apps/{app}/share'],
    load: () => import('./systems/area.ts'),
  },
  tasks: {
    paths: [
      '/api/agents/tasks',
      '/api/agents/{agent}/tasks',
      '/api/agent-screens',
      '/agent-screens',
      '/api/agents/operations',
    ],
    load: () => import('./background-tasks/area.ts'),
  },
  'time-clock': { paths: ['/api/time-clock', '/practice/clock'], load: () => import('./time-clock/area.ts') },
  video: {
    paths: ['/api/video-studio', '/api/video-generation', '/api/connections/zernio-tiktok'],
    load: () => import('./video/area.ts'),
  },
  voice: { paths: ['/api/voice-studio'], load: () => import('./voice-studio/area.ts') },
  'voice-agents': { paths: ['/api/voice-flows'], load: () => import('./phone-agents/area.ts') },
  'voice-talk': {
    paths: ['/api/voice', '/v1/realtime', '/api/agents/{agent}/chat'],
    load: () => import('./talk-live/area.ts'),
  },
  webhooks: { paths: ['/api/agent-webhooks', '/practice/hooks'], load: () => import('./webhooks/area.ts') },
  whatsapp: {
    paths: ['/api/agents/whatsapp', '/api/agents/whatsapp-routed-map', '/api/agents/{agent}/whatsapp'],
    load: () => import('./whatsapp/area.ts'),
  },
  workroom: {
    paths: ['/api/workroom', '/api/tandrel', '/api/agents/agent-tandrel', '/api/uploads/workroom'],
    load: () => import('./build-room/area.ts'),
  },
  workspace: { paths: ['/api/auth/workspace'], load: () => import('./workspace/area.ts') },
} satisfies Record<string, AreaRow<Ground>>;
