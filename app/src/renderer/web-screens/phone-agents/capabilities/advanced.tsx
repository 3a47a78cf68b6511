import { useState } from 'react';
import { Field, ParsedInput, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { PanelSection } from '../panel-section.tsx';
import { ItemCards } from '../settings/item-cards.tsx';
import { LongText, WholeNumber } from '../settings/text-fields.tsx';
import { readWords, withValue } from '../typed-values.ts';
import { ActionPermissions } from './actions.tsx';
import { ServiceBindingEditor } from './binding-editor.tsx';
import { ConnectionChoice } from './connection-choice.tsx';
import {
  isPublic,
  newCapabilityId,
  newSource,
  newVerifier,
  withSourceKind,
  withVisibility,
  type CapabilitySource,
  type CapabilityVerifier,
  type Named,
  type ServiceCatalog,
  type ServiceEndpoint,
  type VoiceCapabilityConfiguration,
} from './records.ts';
import type { Capabilities } from './requests.ts';

interface AdvancedProps {
  api: Capabilities;
  catalog: ServiceCatalog;
  configuration: VoiceCapabilityConfiguration;
  onChange(changes: Partial<VoiceCapabilityConfiguration>): void;
  /** Ids of the endpoints whose access token the platform has stored. */
  configuredTokens: string[];
  /** Tokens typed since the last save, by endpoint. */
  tokens: Record<string, string>;
  onTokens(tokens: Record<string, string>): void;
}

/** The form in which the owner sets every detail of a phone agent's capabilities. */
export function AdvancedSettings({
  api,
  catalog,
  configuration,
  onChange,
  configuredTokens,
  tokens,
  onTokens,
}: AdvancedProps) {
  const { say } = useI18n();
  const { verifier, sources, actions, endpoints } = configuration;
  const named = endpoints.map(({ id, name }) => ({ id, name: name || id }));
  const [wasOpened, setOpened] = useState(false);
  return (
    <details className="voice-advanced" onToggle={() => setOpened(true)}>
      <summary>{say('Advanced settings · sources, connections & limits')}</summary>
      <p className="ns-faint">
        {say('For detailed configuration, or with help from someone who knows your business systems.')}
      </p>
      {wasOpened && (
        <div className="voice-page">
          <Verification
            api={api}
            apps={catalog.apps}
            endpoints={named}
            verifier={verifier}
            onChange={(next) => onChange({ verifier: next })}
          />
          <Sources
            api={api}
            apps={catalog.apps}
            endpoints={named}
            sources={sources}
            onChange={(next) => onChange({ sources: next })}
          />
          <ActionPermissions
            actions={actions}
            endpoints={named}
            currencies={catalog.currencies}
            onChange={(next) => onChange({ actions: next })}
          />
          <Endpoints
            endpoints={endpoints}
            configuredTokens={configuredTokens}
            tokens={tokens}
            onTokens={onTokens}
            onChange={(next) => onChange({ endpoints: next })}
          />
        </div>
      )}
    </details>
  );
}

interface VerificationProps {
  api: Capabilities;
  apps: Named[];
  endpoints: Named[];
  verifier: CapabilityVerifier | null;
  onChange(verifier: CapabilityVerifier | null): void;
}

function Verification({ api, apps, endpoints, verifier, onChange }: VerificationProps) {
  const { say } = useI18n();
  const set = (changes: Partial<CapabilityVerifier>) => verifier && onChange({ ...verifier, ...changes });
  return (
    <PanelSection
      title={say('Customer verification')}
      text={say(
        'Caller ID or finding a record is not verification. Require proof through your registered channel.',
      )}
    >
      <Field label={say('Verification method')}>
        <select
          value={verifier?.kind ?? ''}
          onChange={({ target }) =>
            onChange(target.value ? newVerifier(target.value as CapabilityVerifier['kind']) : null)
          }
        >
          <option value="">{say('Not configured')}</option>
          <option value="app_email">{say('Code to the email in my app')}</option>
          <option value="endpoint">{say('External verification API')}</option>
        </select>
      </Field>
      {verifier?.kind === 'app_email' && (
        <ServiceBindingEditor
          api={api}
          apps={apps}
          binding={verifier.binding}
          verifier={{ value: verifier, onChange: set }}
          onChange={(binding) => set({ binding })}
        />
      )}
      {verifier?.kind === 'endpoint' && (
        <ConnectionChoice
          endpoints={endpoints}
          value={verifier.endpoint}
          onChange={(endpoint) => set({ endpoint })}
        />
      )}
      {verifier && (
        <WholeNumber
          label={say('Verification validity in minutes (1–30)')}
          least={1}
          most={30}
          value={verifier.session_minutes}
          onChange={(session_minutes) => set({ session_minutes })}
        />
      )}
    </PanelSection>
  );
}

interface SourcesProps {
  api: Capabilities;
  apps: Named[];
  endpoints: Named[];
  sources: CapabilitySource[];
  onChange(sources: CapabilitySource[]): void;
}

function Sources({ sources, onChange, ...rest }: SourcesProps) {
  const { say } = useI18n();
  return (
    <PanelSection
      title={say('Information & diagnostics')}
      text={say(
        'Private data is scoped to the verified customer. Public information is available to every caller, such as a product catalog or opening hours.',
      )}
    >
      <ItemCards
        items={sources}
        idOf={({ id }) => id}
        nameOf={({ id, name }) => name || id}
        addLabel={say('Add source')}
        removeLabel={say('Remove source')}
        onAdd={() => onChange([...sources, newSource()])}
        onRemove={(_, at) => onChange(sources.toSpliced(at, 1))}
      >
        {(source, at) => (
          <Source {...rest} source={source} onChange={(next) => onChange(sources.with(at, next))} />
        )}
      </ItemCards>
    </PanelSection>
  );
}

interface SourceProps extends Omit<SourcesProps, 'sources' | 'onChange'> {
  source: CapabilitySource;
  onChange(source: CapabilitySource): void;
}

function Source({ api, apps, endpoints, source, onChange }: SourceProps) {
  const { say } = useI18n();
  const { fields = [] } = source;
  const set = (changes: Partial<CapabilitySource>) => onChange({ ...source, ...changes });
  return (
    <div className="voice-part">
      <div className="web-grid">
        <Field label={say('Source name')}>
          <TextInput value={source.name} onChange={(name) => set({ name })} />
        </Field>
        <Field label={say('Source type')}>
          <select
            value={source.kind}
            onChange={({ target }) =>
              onChange(withSourceKind(source, target.value as CapabilitySource['kind']))
            }
          >
            <option value="app_entity">{say('My app entity')}</option>
            <option value="endpoint">{say('External API')}</option>
          </select>
        </Field>
        <Field label={say('Who can access this information?')} className="web-long">
          <select
            value={isPublic(source) ? 'public' : 'customer'}
            onChange={({ target }) =>
              onChange(withVisibility(source, target.value === 'public' ? 'public' : 'customer'))
            }
          >
            <option value="customer">{say('Verified customer — only their own data')}</option>
            <option value="public">{say('Every caller — public information only')}</option>
          </select>
        </Field>
      </div>
      <LongText
        label={say('When should the agent use this source?')}
        value={source.description}
        onChange={(description) => set({ description })}
      />
      {source.kind === 'app_entity' ? (
        <ServiceBindingEditor
          api={api}
          apps={apps}
          binding={source.binding}
          fields={{ chosen: fields, onChange: (chosen) => set({ fields: chosen }) }}
          forEveryone={isPublic(source)}
          onChange={(binding) => set({ binding })}
        />
      ) : (
        <div className="web-grid">
          <ConnectionChoice
            endpoints={endpoints}
            value={source.endpoint}
            onChange={(endpoint) => set({ endpoint })}
          />
          <Field label={say('Allowed fields, comma-separated')}>
            <ParsedInput
              dir="ltr"
              className="web-ltr"
              value={fields}
              parse={readWords}
              format={(list) => list.join(',')}
              onChange={(list) => set({ fields: list })}
            />
          </Field>
        </div>
      )}
      <p className="ns-faint">
        <code dir="ltr">{source.id}</code>
      </p>
    </div>
  );
}

interface EndpointsProps extends Pick<AdvancedProps, 'configuredTokens' | 'tokens' | 'onTokens'> {
  endpoints: ServiceEndpoint[];
  onChange(endpoints: ServiceEndpoint[]): void;
}

function Endpoints({ endpoints, onChange, configuredTokens, tokens, onTokens }: EndpointsProps) {
  const { say } = useI18n();
  const [startsOpen] = useState(!endpoints.length);
  const setToken = (id: string, token: string) => onTokens(withValue(tokens, id, token));
  return (
    <details open={startsOpen}>
      <summary>{say('Connect business systems')}</summary>
      <div className="voice-part">
        <p className="ns-faint">
          {say(
            'Connect a business API that implements the service contract. An arbitrary API URL is not a ready integration. Credentials are encrypted and never sent to the model.',
          )}
        </p>
        <ItemCards
          items={endpoints}
          idOf={({ id }) => id}
          nameOf={({ id, name }) => name || id}
          addLabel={say('Add connection')}
          removeLabel={say('Remove connection')}
          onAdd={() => onChange([...endpoints, { id: newCapabilityId('api_'), name: '', url: '' }])}
          onRemove={({ id }, at) => {
            onChange(endpoints.toSpliced(at, 1));
            setToken(id, '');
          }}
        >
          {(endpoint, at) => {
            const { id } = endpoint;
            const set = (changes: Partial<ServiceEndpoint>) =>
              onChange(endpoints.with(at, { ...endpoint, ...changes }));
            return (
              <div className="voice-part">
                <div className="web-grid">
                  <Field label={say('Connection name')}>
                    <TextInput value={endpoint.name} onChange={(name) => set({ name })} />
                  </Field>
                  <Field label={say('HTTPS endpoint')}>
                    <TextInput
                      type="url"
                      dir="ltr"
                      className="web-ltr"
                      placeholder="https://api.example.com/voice-service"
                      value={endpoint.url}
                      onChange={(url) => set({ url })}
                    />
                  </Field>
                  <Field label={say('Access token')}>
                    <input
                      type="password"
                      dir="ltr"
                      className="web-ltr"
                      autoComplete="new-password"
                      placeholder={
                        configuredTokens.includes(id)
                          ? say('Configured — leave blank to preserve')
                          : undefined
                      }
                      value={tokens[id] ?? ''}
                      onChange={({ target }) => setToken(id, target.value)}
                    />
                  </Field>
                </div>
              </div>
            );
          }}
        </ItemCards>
      </div>
    </details>
  );
}
