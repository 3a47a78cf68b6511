// How many phone conversations turned into leads (details that a caller has confirmed) over a period, computed from the
// stored runs, and scripted advice.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { asText, refuse, type Routes } from '../server/routes.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import type { Run, VoiceWork } from './records.ts';
import { outcomeOf } from './runs.ts';

const USUAL_DAYS = 30;
const MOST_DAYS = 366;
const MOST_GROUPS = 12;

export function insightRoutes({ read, ofProfile, write }: RouteHelpers): Routes {
  return {
    [`GET ${BASE}/analytics`]: read((work, { query }) => analyze(work, Object.fromEntries(query))),
    [`POST ${BASE}/profiles/{profile}/optimize`]: write(
      ofProfile((profile, work, { body }) => {
        expectVersion(profile.version, body.version);
        const { id: pid, business_id, draft, version } = profile;
        const asked = { start: asText(body.start), end: asText(body.end), mode: asText(body.mode) };
        const { conversations, with_lead, diagnostics } = analyze(work, { business_id, pid, ...asked });
        const [worst] = diagnostics.last_positions;
        const isHebrew = draft.language === 'he';
        const suggestions = [
          ...(worst
            ? [
                isHebrew
                  ? {
                      finding: `שיחות נעצרות בשלב "${worst.node_title}"`,
                      evidence: `${worst.conversations} שיחות בלי פנייה שנשמרה הסתיימו שם.`,
                      proposed_change: `לשאול בשלב "${worst.node_title}" שאלה קצרה אחת בכל פעם.`,
                      experiment: 'להשוות את שיעור הלידים בשבועיים שלפני ואחרי.',
                    }
                  : {
                      finding: `Calls stop at “${worst.node_title}”`,
                      evidence: `${worst.conversations} calls without a saved lead ended there.`,
                      proposed_change: `In step "${worst.node_title}", ask one short question at a time.`,
                      experiment: 'Compare the capture rate of the two weeks before and after.',
                    },
              ]
            : []),
          isHebrew
            ? {
                finding: 'מתקשרים שואלים על מחירים',
                evidence: 'אין תשובה מאושרת על מחירים.',
                proposed_change: 'להוסיף שאלה על מחירים עם תשובה מאושרת.',
                experiment: 'לנסות בסימולטור, ואז לפרסם לשבוע.',
              }
            : {
                finding: 'Callers ask about prices',
                evidence: 'There’s no approved answer about prices yet.',
                proposed_change: 'Add a question about prices with an approved answer.',
                experiment: 'Try it in the simulator, then publish it for a week.',
              },
        ];
        const summary = isHebrew
          ? `${with_lead} מתוך ${conversations} שיחות הסתיימו עם ליד.`
          : `${with_lead} of ${conversations} calls ended with a lead.`;
        return { base_version: version, advice: { summary, suggestions } };
      }),
    ),
  };
}

function analyze({ runs, profiles }: VoiceWork, asked: Partial<Record<string, string>>) {
  const dayOf = (ms: number) => new Date(ms).toISOString().slice(0, 10);
  const end = asked.end || dayOf(Date.now());
  const start = asked.start || dayOf((Date.parse(end) || 0) - (USUAL_DAYS - 1) * DAY_MS);
  const length = Math.round((Date.parse(end) - Date.parse(start)) / DAY_MS) + 1;
  if (!(length >= 1 && length <= MOST_DAYS)) throw refuse(422, 'invalid_period');

  const within = (from: string, to: string) =>
    runs.filter(
      ({ created_at, mode, business_id, profile_id }) =>
        created_at.slice(0, 10) >= from &&
        created_at.slice(0, 10) <= to &&
        mode === asked.mode &&
        business_id === asked.business_id &&
        (!asked.pid || profile_id === asked.pid),
    );
  const hasLead = (run: Run) => outcomeOf(run) === 'saved';
  const countsOf = (some: Run[]) => {
    const with_lead = some.filter(hasLead).length;
    return {
      ...{ conversations: some.length, with_lead },
      capture_rate: some.length ? with_lead / some.length : null,
    };
  };

  const own = within(start, end);
  const before = {
    start: dayOf(Date.parse(start) - length * DAY_MS),
    end: dayOf(Date.parse(start) - DAY_MS),
  };
  const talks = own.filter(({ events }) => events.length);
  return {
    ...{ start, end, ...countsOf(own) },
    turns: own.reduce((sum, { events }) => sum + events.length, 0),
    daily: Array.from({ length }, (_, at) => {
      const day = dayOf(Date.parse(start) + at * DAY_MS);
      const { conversations, with_lead } = countsOf(own.filter((run) => run.created_at.startsWith(day)));
      return { day, conversations, with_lead };
    }),
    previous: { ...before, ...countsOf(within(before.start, before.end)) },
    diagnostics: {
      funnel: {
        ...{ initialized: own.length, with_turn: talks.length },
        with_lead: own.filter(hasLead).length,
      },
      last_positions: groupsOf(
        talks.filter((run) => !hasLead(run)),
        ({ profile_id, revision_id, state }) => `${profile_id} ${revision_id} ${state.node}`,
      )
        .slice(0, MOST_GROUPS)
        .map((group) => {
          const { id, profile_id, revision_id, state, document } = group[0]!;
          return {
            ...{ profile_id, revision_id, node: state.node, state: state.status },
            profile_name: profiles.find((one) => one.id === profile_id)?.draft.name ?? document.name,
            node_title: document.nodes.find((step) => step.id === state.node)?.title ?? state.node,
            ...{ conversations: group.length, example_run_id: id },
          };
        }),
      rejections: groupsOf(
        own.flatMap(({ id, events }) =>
          events.flatMap(({ result }) => (result.rejection ? [{ id, reason: result.rejection }] : [])),
        ),
        ({ reason }) => reason,
      ).map((group) => ({
        ...{ reason: group[0]!.reason, turns: group.length, example_run_id: group[0]!.id },
        conversations: new Set(group.map(({ id }) => id)).size,
      })),
    },
    revisions: groupsOf(own, ({ profile_id, revision_id }) => `${profile_id} ${revision_id}`).map((group) => {
      const { profile_id, revision_id } = group[0]!;
      const { conversations, with_lead } = countsOf(group);
      return { profile_id, revision_id, conversations, with_lead };
    }),
  };
}

/** Groups the entries by their keys, with the largest groups first. */
function groupsOf<Entry>(entries: Entry[], keyOf: (entry: Entry) => string) {
  const groups = new Map<string, Entry[]>();
  for (const entry of entries) groups.set(keyOf(entry), [...(groups.get(keyOf(entry)) ?? []), entry]);
  return [...groups.values()].sort((one, other) => other.length - one.length);
}
