// Schedules of standing tasks: reading, writing and describing them.
import { listIn, fieldsOf, type Fields } from '../live-model/records.ts';
import { clip, str } from '../page/text.ts';
import { clockTime } from '../words/clock-time.ts';
import { LANG } from '../words/language.ts';
import { t } from '../words/words.ts';

/** The schedules that the form offers. */
export const SCHED_KINDS = ['daily', 'weekly', 'hourly', 'once'] as const;
export type SchedKind = (typeof SCHED_KINDS)[number];
const LISTED = [...SCHED_KINDS, 'interval', 'cron'] as const;

/** Sources of the platform's internal tasks, which aren't listed. */
const INTERNAL = ['agent_heartbeat', 'agent_team_mission_runner', 'team_mission_completion_handoff'];

/** The platform's day numbers (Monday is 0) in the order shown, from Sunday. */
export const DAYS = [6, 0, 1, 2, 3, 4, 5] as const;

export interface StandingTask {
  id: string;
  words: string;
  isPaused: boolean;
  next: string;
  schedule: Fields;
}

/**
 * Reads the owner's tasks from the platform's lists of active and of paused tasks. Active tasks come first, in the
 * order of their next run.
 */
export function readTasks(...answers: unknown[]): StandingTask[] {
  return answers
    .flatMap((answer) => listIn(answer, 'tasks'))
    .filter(({ metadata, title, schedule, status, next_run_at }) => {
      const { source, team_mission_flow_id } = fieldsOf(metadata);
      const isOwn = !INTERNAL.includes(str(source)) && !team_mission_flow_id && title !== 'Agent heartbeat';
      const type = str(fieldsOf(schedule).type);
      return isOwn && (LISTED as readonly string[]).includes(type) && (status === 'paused' || next_run_at);
    })
    .map((task) => ({
      id: str(task.id),
      words: str(task.instructions) || str(task.title),
      isPaused: task.status === 'paused',
      next: str(task.next_run_at),
      schedule: fieldsOf(task.schedule),
    }))
    .sort(
      (one, other) =>
        Number(one.isPaused) - Number(other.isPaused) ||
        (one.next < other.next ? -1 : Number(one.next > other.next)),
    );
}

/** The short name of a weekday. The platform counts from 0 for Monday, which 2 January 2023 was. */
export const dayName = (day: number) =>
  new Intl.DateTimeFormat(LANG, { weekday: 'short', timeZone: 'UTC' }).format(Date.UTC(2023, 0, 2 + day));

export const todayDay = () => (new Date().getDay() + 6) % 7;

export function schedText({ schedule, next }: Pick<StandingTask, 'schedule' | 'next'>): string {
  const time = str(schedule.time);
  switch (schedule.type) {
    case 'daily':
      return t('sc_dailyAt', { time });
    case 'weekly': {
      const chosen = Array.isArray(schedule.days_of_week) ? schedule.days_of_week.map(Number) : [];
      const days = DAYS.filter((day) => chosen.includes(day)).map(dayName);
      return t('sc_weeklyAt', { time, days: days.join(' ') });
    }
    case 'hourly':
      return t('sc_hourly');
    case 'interval': {
      const minutes = Number(schedule.interval_minutes) || 60;
      return minutes === 60 ? t('sc_hourly') : t('sc_every', { minutes });
    }
    case 'once':
      return t('sc_onceAt', { when: onceAt(schedule, next) });
    default:
      return str(schedule.cron);
  }
}

/**
 * The time at which a one-time task runs, in this computer's time zone: `next` if it is given, else `run_at`. A
 * `run_at` in a time zone of its own isn't converted, but shown as it was entered.
 */
function onceAt({ run_at, timezone }: Fields, next: string): string {
  if (next) return clockTime(next);
  const at = str(run_at);
  const isInZone = str(timezone) || /(z|[+-]\d\d:?\d\d)$/i.test(at);
  return isInZone ? at.slice(0, 16).replace('T', ' ') : clockTime(at);
}

function ownZone(): string {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone || 'Asia/Jerusalem';
  } catch {
    return 'Asia/Jerusalem';
  }
}

interface Wish {
  what: string;
  kind: SchedKind;
  time: string;
  date: string;
  days: number[];
}

/** The request that creates a task; undefined for a one-time task that would run within a minute or in the past. */
export function newTaskBody({ what, kind, time, date, days }: Wish) {
  const zoned = { time, timezone: ownZone() };
  const run_at = `${date}T${time}:00`;
  if (kind === 'once' && !(new Date(run_at).getTime() - Date.now() > 60_000)) return undefined;
  const schedule = {
    daily: { type: kind, ...zoned },
    weekly: { type: kind, ...zoned, days_of_week: [...days].sort((one, other) => one - other) },
    hourly: { type: kind },
    once: { type: kind, run_at, timezone: zoned.timezone },
  }[kind];
  return {
    title: clip(what, 80),
    instructions: what,
    schedule,
    status: 'active',
    metadata: { source: 'agents_live' },
  };
}
