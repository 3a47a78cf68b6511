import { Activity, useMemo, useState } from 'react';
import { Navigate, useLocation, useNavigate, useParams } from 'react-router';
import { messageOf } from '../../../shared/error-mark.ts';
import { ColumnPreferencesProvider, ErrorLine, Places } from '../kit/index.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { audienceApi } from './audience-api.ts';
import { Audience, type AudienceContext } from './audience.ts';
import { useWords } from './words.ts';
import { useRequester } from './requests.ts';
import {
  AUDIENCE_SECTIONS,
  audienceSectionPath,
  labelOf,
  normalizeAudienceSection,
  sectionIds,
  type AudienceSection,
} from './sections.ts';
import { LanguagePicker, ThemeToggleButton } from './top-tools.tsx';
import { useComposing } from './sends/composing.ts';
import { useActions } from './use-actions.ts';

const NO_LISTS: never[] = [];

/** The audience screen. A section that was opened stays as the owner left it while another one is shown. */
export function AudiencePage() {
  const { say } = useI18n();
  const tx = useWords();
  const { section: word } = useParams();
  const { pathname, search } = useLocation();
  const section = normalizeAudienceSection(word);

  const request = useRequester();
  const api = useMemo(() => audienceApi(request), [request]);
  const dashboard = useRead('dashboard', api.dashboard);
  const [revision, setRevision] = useState(0);
  const navigate = useNavigate();
  const goToSection: AudienceContext['goToSection'] = (to, query = {}, how) =>
    void navigate(audienceSectionPath(to, String(new URLSearchParams(query))), how);
  async function readAllAgain() {
    await dashboard.reload({ quiet: true });
    setRevision((before) => before + 1);
  }
  const actions = useActions(tx, readAllAgain);

  const [queries, setQueries] = useState<Partial<Record<AudienceSection, string>>>({});
  if (queries[section] !== search) setQueries({ ...queries, [section]: search });
  const composer = useComposing({
    goToSection,
    isComposerShown: section === 'campaigns' && !new URLSearchParams(search).has('campaign'),
    forgetDraft: () => setQueries((now) => ({ ...now, campaigns: '' })),
  });

  const isOffered = (id: AudienceSection) => id !== 'workflows' || dashboard.data?.hasWorkflows !== false;
  // all other addresses, such as "/audiences" or one with another name for a section, are replaced by the section's own
  const isKnown = (word === section || word === 'agent' || pathname === '/audience') && isOffered(section);
  return (
    <Audience
      value={{
        ...{ api, dashboard, lists: dashboard.data?.lists ?? NO_LISTS, revision, readAllAgain, goToSection },
        ...{ ...actions, ...composer },
      }}
    >
      {!isKnown && (
        <Navigate to={audienceSectionPath(isOffered(section) ? section : 'lists', search)} replace />
      )}
      <ColumnPreferencesProvider load={api.columnViews} save={api.saveColumns}>
        <Places
          label={say('Audience sections')}
          tabs={sectionIds.filter(isOffered).map((id) => ({
            id,
            to: audienceSectionPath(id, queries[id]),
            label: tx(labelOf(id)),
          }))}
          current={section}
          // the list stays beside an open conversation, so conversations need no scroll positions of their own
          part={section === 'conversations' ? '' : `${search} ${composer.composing?.key}`}
          foldsUnder={940}
          tools={
            <>
              <ThemeToggleButton />
              <LanguagePicker />
            </>
          }
        >
          {dashboard.error !== undefined && (
            <ErrorLine
              text={messageOf(dashboard.error) || tx('error.loadFailed')}
              onRetry={() => dashboard.reload({ quiet: true })}
            />
          )}
          {sectionIds.map((id) => {
            const Section = AUDIENCE_SECTIONS[id];
            return (
              queries[id] !== undefined && (
                <Activity key={id} mode={id === section ? 'visible' : 'hidden'}>
                  <Section query={new URLSearchParams(queries[id])} />
                </Activity>
              )
            );
          })}
        </Places>
      </ColumnPreferencesProvider>
    </Audience>
  );
}
