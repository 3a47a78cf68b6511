// The labour rules that a business can start from. Day 0 is Monday.

/** A pay rate, and the number of hours from which it applies. */
export type Tier = [hours: number, rate: number];

export interface Rules {
  week_start: number;
  rest_days: number[];
  daily_tiers: Tier[];
  night_daily_hours: number | null;
  weekly_hours: number | null;
  weekly_rate: number;
  rest_day_rate: number;
  rest_day_tiers: Tier[];
  max_daily_hours: number | null;
  max_weekly_overtime_hours: number | null;
  seventh_day: boolean;
}

const generic: Rules = {
  week_start: 0,
  rest_days: [5, 6],
  daily_tiers: [],
  night_daily_hours: null,
  weekly_hours: null,
  weekly_rate: 1.5,
  rest_day_rate: 1,
  rest_day_tiers: [],
  max_daily_hours: null,
  max_weekly_overtime_hours: null,
  seventh_day: false,
};

const israel = (hours: number): Rules => ({
  ...generic,
  week_start: 6,
  rest_days: [5],
  daily_tiers: [
    [hours, 1.25],
    [hours + 2, 1.5],
  ],
  night_daily_hours: 7,
  weekly_hours: 42,
  weekly_rate: 1.25,
  rest_day_rate: 1.5,
  rest_day_tiers: [
    [hours, 1.75],
    [hours + 2, 2],
  ],
  max_daily_hours: 12,
  max_weekly_overtime_hours: 16,
});

const america: Rules = { ...generic, week_start: 6, weekly_hours: 40 };

export const ruleSets = [
  { id: 'il', label_en: 'Israel, 5-day week', params: israel(8.6) },
  { id: 'il6', label_en: 'Israel, 6-day week', params: israel(8) },
  { id: 'us_flsa', label_en: 'United States, federal', params: america },
  {
    id: 'us_ca',
    label_en: 'California',
    params: {
      ...america,
      daily_tiers: [
        [8, 1.5],
        [12, 2],
      ] satisfies Tier[],
      seventh_day: true,
    },
  },
  { id: 'generic', label_en: 'General', params: generic },
];
