import { useI18n, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { CampaignComposer, type AudienceFieldsProps } from './campaign-composer.ts';
import { CampaignAudienceFields } from './campaign-audience.tsx';
import type { ComposerRequest } from './composing.ts';

const audienceFields = (props: AudienceFieldsProps) => <CampaignAudienceFields {...props} />;

/** The campaign composer, with the audience's data and fields. */
export function Composing({ request }: { request: ComposerRequest }) {
  const { say } = useI18n();
  const { toast } = useScreen();
  const { api, lists, dashboard, closeComposer, mayLeaveComposer, readAllAgain } = useAudience();
  const { senders = [], workflows = [], hasWorkflows = false, settings } = dashboard.data ?? {};
  return (
    <CampaignComposer
      {...request}
      request={api.request}
      lists={lists}
      readLists={api.lists}
      audienceFields={audienceFields}
      senders={senders}
      workflows={workflows}
      hasWorkflows={hasWorkflows}
      mayLeave={mayLeaveComposer}
      disabled={settings?.effective_enabled === false}
      onClose={() => {
        closeComposer();
        void readAllAgain(); // the composer may have stored a draft
      }}
      onSaved={({ send_strategy }, leaves) => {
        closeComposer();
        toast(
          request.isEditing
            ? say('Changes saved.')
            : send_strategy === 'immediate'
              ? say('Your campaign is on its way.')
              : `${say('Your campaign is scheduled.')} ${leaves}`,
          'ok',
        );
        void readAllAgain();
      }}
    />
  );
}
