// The bakery's avatars, each in a different state.
import type { Config } from './rules.ts';

interface ReadyAvatar {
  name: string;
  status: string;
  calls: number;
  isEdited?: boolean;
  config: Config;
}

const usual: Config = {
  media_url: '',
  voice_name: '',
  voice_id: '',
  rights_confirmed: false,
  max_call_duration: 300,
  daily_call_limit_per_user: 5,
};
const facts =
  'Open Sunday to Thursday 7:00 to 19:00, Friday 7:00 to 14:00. Rye bread 24, challah 18, almond cake without eggs 120. Orders for the next day until 16:00. Delivery in town from 50.';

const shopFields = [
  { key: 'field_topic', label: 'Topic', type: 'text', required: true },
  { key: 'field_guests', label: 'Guests', type: 'number', required: false },
];

export const readyAvatars: ReadyAvatar[] = [
  {
    name: 'Maya',
    status: 'active',
    calls: 64,
    config: {
      instructions: 'You are Maya, the friendly host of the bakery. Answer in one or two short sentences.',
      knowledge: facts,
      greeting: 'Welcome to Olive Street Bakery! What can I get you?',
      language: 'en',
      source: 'existing',
      face_id: 'face-maya',
      allowed_origins: [],
      ...usual,
      // set on the platform's website; the app doesn't know this field
      website_theme: { accent: 'rye', corners: 12 },
      experience: { visual_disclosure: 'Maya is an AI character.', start_position: 'center' },
      interaction: {
        capture_enabled: true,
        capture_fields: shopFields,
        handoff_enabled: true,
        post_call_summary: true,
      },
    },
  },
  {
    name: 'טובה, שירות לקוחות',
    status: 'active',
    calls: 21,
    isEdited: true,
    config: {
      instructions: 'יש לעזור ללקוחות המאפייה, בסבלנות ובמשפטים קצרים.',
      knowledge: 'פתוח בימים א׳ עד ה׳ 7:00 עד 19:00, ובשישי עד 14:00.',
      greeting: 'שלום! כאן טובה מהמאפייה. איך אפשר לעזור?',
      language: 'he',
      source: 'existing',
      face_id: 'face-tova',
      allowed_origins: [],
      ...usual,
    },
  },
  {
    name: 'Catering desk',
    status: 'active',
    calls: 12,
    config: {
      instructions: 'Help visitors plan catering: the date, the number of guests and what they like.',
      knowledge: facts,
      greeting: 'Hi! Are you planning something nice?',
      language: 'en',
      source: 'existing',
      face_id: 'face-leo',
      allowed_origins: ['https://olive-street.example'],
      ...usual,
    },
  },
  {
    name: 'Sonia at the counter',
    status: 'inactive',
    calls: 7,
    config: {
      instructions: 'Answer questions about today’s bread.',
      knowledge: facts,
      greeting: 'Hello! Fresh rye just came out of the oven.',
      language: 'en',
      source: 'existing',
      face_id: '',
      allowed_origins: [],
      ...usual,
      engine: 'rivedo',
      persona_id: 'sonia',
    },
  },
  {
    name: 'Apprentice coach',
    status: 'draft',
    calls: 0,
    config: {
      instructions: 'Teach new colleagues how we shape and score bread.',
      knowledge: '',
      greeting: '',
      language: 'en',
      source: 'existing',
      face_id: '',
      allowed_origins: [],
      ...usual,
    },
  },
];
