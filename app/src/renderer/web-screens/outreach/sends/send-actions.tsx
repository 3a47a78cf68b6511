import { Icon, UserText, Popover } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { isEditable, type Campaign } from './campaign-records.ts';

interface Props {
  send: Campaign;
  change(send: Campaign, status: 'paused' | 'queued' | 'cancelled'): unknown;
  resume(send: Campaign): unknown;
  /** Opens the send in the composer: to change it, or to begin a new one like it. */
  open(send: Campaign, isEditing: boolean): unknown;
  busy: boolean;
  isStopping(what: string): boolean;
  /** The id of the send whose cancellation the owner has yet to confirm. */
  cancelling: string;
  setCancelling(id: string): void;
}

/** The actions of a planned send. Canceling replaces them with a question. */
export function SendActions(props: Props) {
  const { send, change, resume, open, busy, isStopping, cancelling, setCancelling } = props;
  const { say } = useI18n();
  const isEnding = isStopping(`cancelled ${send.id}`);
  const isOpen = isEditable(send);
  if (cancelling === send.id)
    return (
      <div className="aud-ask" role="alert">
        <p>{say('Cancel this scheduled send? The message will not be sent.')}</p>
        <strong>
          <UserText text={send.name} />
        </strong>
        <div className="ns-row">
          <button type="button" autoFocus disabled={isEnding} onClick={() => setCancelling('')}>
            {say('Back')}
          </button>
          <button
            type="button"
            className="danger"
            disabled={isEnding}
            onClick={() => change(send, 'cancelled')}
          >
            {say('Confirm cancellation')}
          </button>
        </div>
      </div>
    );
  const label = `${say('More actions')}: ${send.name}`;
  const menu = (
    <Popover
      className="ghost tiny-btn"
      aria-label={label}
      data-tip={say('More actions')}
      face={<Icon name="more" size={14} />}
    >
      {(close) => {
        const item = (text: string, run: () => unknown, isOff = busy) => (
          <button
            type="button"
            className="ghost"
            disabled={isOff}
            onClick={() => {
              close();
              void run();
            }}
          >
            {text}
          </button>
        );
        return (
          <div className="aud-menu">
            {isOpen &&
              (send.status === 'queued'
                ? item(say('Pause'), () => change(send, 'paused'), isStopping(`paused ${send.id}`))
                : item(say('Resume'), () => resume(send)))}
            {item(say('Duplicate send'), () => open(send, false))}
            {isOpen && item(say('Cancel send'), () => setCancelling(send.id), isEnding)}
          </div>
        );
      }}
    </Popover>
  );
  return (
    <div className="ns-row">
      {isOpen && (
        <button
          type="button"
          className="ghost"
          aria-label={`${say('Edit')}: ${send.name}`}
          disabled={busy}
          onClick={() => open(send, true)}
        >
          {say('Edit')}
        </button>
      )}
      {menu}
    </div>
  );
}
