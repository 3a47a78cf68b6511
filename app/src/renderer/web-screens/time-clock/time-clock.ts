// Shared by all parts of the screen: today's overview, the settings, and the time zone in which times are shown.
import { createContext, useContext } from 'react';
import type { Read } from '../runtime/index.ts';
import type { TimeClockOverview, TimeClockSettings } from './records.ts';

interface TimeClockContext {
  overview: Read<TimeClockOverview>;
  settings: Read<TimeClockSettings>;
  /** The business's time zone. */
  tz: string;
}

export const TimeClock = createContext<TimeClockContext | null>(null);

export function useTimeClock(): TimeClockContext {
  const context = useContext(TimeClock);
  if (!context) throw new Error('This is drawn outside of the time clock');
  return context;
}
