// Two automations that have made slideshows for the bakery for a while, with runs that ended in every possible way.
import { timeIn } from '../server/routes.ts';

export interface Run {
  id: string;
  status: string;
  created_at: string;
  error?: string;
  preview_url?: string;
  platform_post_url?: string;
  generated_history_id?: string;
  result?: Record<string, unknown>;
}

export interface Automation {
  id: string;
  name: string;
  status: string;
  source_mode: string;
  source_ids: string[];
  configuration: unknown;
  interval_minutes: number;
  timezone: string;
  approval_phone: string;
  destination_ids: string[];
  publish_options: unknown;
  next_run_at: string;
  feedback: { id: string; text: string }[];
  runs: Run[];
}

const concepts = [
  'Never in the fridge',
  'Five minutes that save a loaf',
  'What grandma knew about crust',
  'פשתן, לא ניילון',
  'Why it takes 24 hours',
];
const styles = ['photographic', 'minimal_clean', 'camera_roll_dump'];
const endings = [
  'published',
  'published',
  'publish_partial',
  'rejected',
  'published',
  'expired',
  'published',
  'failed',
  'publish_failed',
  'sleep_skipped',
  'published',
  'approved',
  'changes_requested',
  'awaiting_feedback',
  'publish_retry',
  'publish_pending',
  'publishing',
  'approval_sending',
  'awaiting_approval',
  'generating',
  'queued',
];
const reasons: Record<string, string> = {
  failed: 'The image model didn’t finish two of the slides.',
  publish_failed: 'TikTok asks this account to sign in again.',
};

export const targetOf = (name: string, platform: string, status: string, more: object = {}) => ({
  account_id: `social-${platform}`,
  display_name: name,
  platform,
  status,
  publication_state: status,
  ...more,
});

function readyRun(id: string, at: number, address: string): Run {
  const status = endings[at % endings.length]!;
  const isOut = status.startsWith('publish') && status !== 'publish_failed';
  const preview_url = `${address}/${id}`;
  const good = targetOf('Olive Street Bakery', 'instagram', 'published', { platform_post_url: preview_url });
  const bad = targetOf('מאפיית רחוב הזית', 'facebook', 'failed', {
    error: 'Facebook asks to sign in again.',
  });
  return {
    id,
    status,
    created_at: timeIn(-24 * (at + 1)),
    error: reasons[status],
    ...(!['queued', 'generating', 'failed', 'sleep_skipped'].includes(status) && { preview_url }),
    ...(status === 'published' && { platform_post_url: preview_url }),
    result: {
      concept: status === 'failed' ? '' : concepts[at % concepts.length],
      slide_count: 5 + (at % 3),
      configuration_mix: { selected: { visual_style: styles[at % styles.length] } },
      publish_targets: status === 'publish_partial' ? [good, bad] : isOut ? [good] : [],
      ...(status === 'sleep_skipped' && {
        sleep_mode: { active: true, action: 'skip', timezone: 'Asia/Jerusalem' },
      }),
    },
  };
}

const configuration = (goal: string, language: string) => ({
  fixed: { goal, cta_url: 'https://olivestreet.example', cta_platforms: ['web'], accent_color: '#B8602F' },
  choices: {
    narrative_device: ['auto'],
    visual_style: styles,
    content_style: ['x_ways', 'tips_with_proof', 'myth_busting'],
    x_ways_substyle: ['auto'],
    language: [language],
    research_kind: ['tools'],
    promotion_mode: ['editorial'],
    with_graphics: [true],
    sales_bridge: [false],
    count_mode: ['fixed'],
    slide_count: [5, 6, 7],
    text_align: [language === 'he' ? 'right' : 'center'],
    enhanced: [false],
    authentic_mode: [true],
    text_style: ['overlay'],
  },
  reference_blocks: [],
});

export function readyAutomations(address: string): Automation[] {
  const usual = {
    source_mode: 'form_mix',
    source_ids: [],
    timezone: 'Asia/Jerusalem',
    approval_phone: '972501234567',
    destination_ids: ['social-instagram'],
  };
  const quiet = { enabled: true, start_time: '22:00', end_time: '07:00', action: 'skip' };
  return [
    {
      ...usual,
      id: 'automation-tips',
      name: 'A bread tip every morning',
      status: 'active',
      configuration: configuration('One useful tip about bread, and why ours lasts longer', 'en'),
      interval_minutes: 1440,
      publish_options: { auto_add_music: true, brand_organic_toggle: true, sleep_mode: quiet },
      next_run_at: timeIn(9),
      feedback: [
        { id: 'note-prices', text: 'Never mention prices.' },
        { id: 'note-end', text: 'End with our opening hours.' },
      ],
      runs: Array.from({ length: 60 }, (_, at) => readyRun(`run-tips-${60 - at}`, at, address)),
    },
    {
      ...usual,
      id: 'automation-weekend',
      name: 'רעיונות לסוף השבוע',
      status: 'paused',
      configuration: configuration('רעיון אחד לארוחת שבת עם הלחם שלנו', 'he'),
      interval_minutes: 10_080,
      publish_options: {},
      next_run_at: '',
      feedback: [],
      runs: Array.from({ length: 4 }, (_, at) => readyRun(`run-weekend-${4 - at}`, at, address)),
    },
  ];
}
