// The bar above another web application while its screens are captured to rebuild it. Shows the progress, and lets the
// owner start, pause or stop.
import '../look/base.css';
import '../controls/controls.css';
import './capture-bar.css';
import type { BarAction, ControlBarState, ScanControls } from '../../shared/records/capture.ts';
import { $ } from '../shared/element.ts';
import { startClickGuard } from '../shared/presses.ts';
import { t, words, type CaptureWord } from '../words/capture-words.ts';
import { loadWords, lookupLanguage, setLang } from '../words/lookup.ts';

const { scanControls } = globalThis as unknown as { scanControls: ScanControls };
const primary = $<HTMLButtonElement>('bar-primary');
const stop = $<HTMLButtonElement>('bar-stop');
let next: BarAction = 'start';
let latest: ControlBarState | undefined;

startClickGuard();
primary.onclick = () => scanControls.action(next);
stop.onclick = () => scanControls.action('stop');
$('bar-back').onclick = () => scanControls.action('back');
scanControls.onState((state) => void show(state));

async function show(state: ControlBarState) {
  if (!latest && state.theme) document.documentElement.dataset.theme = state.theme;
  latest = state;
  if (state.lang !== lookupLanguage() || !primary.textContent) {
    await Promise.all([loadWords(state.lang), words.load(state.lang)]);
    if (latest !== state) return; // a newer state arrived while the texts loaded
    setLang(state.lang);
  }
  paint(state);
}

function write(id: string, text: string) {
  const node = $(id);
  // unchanged text isn't written again, or a screen reader would repeat it
  if (node.textContent !== text) node.textContent = text;
}

function paint(state: ControlBarState) {
  const { status, phase, captured, address, loading, pending } = state;
  const { needsLogin, loadFailed, lost, signingIn, hindered } = state;
  const isRunning = status === 'running';
  const isPaused = status === 'paused';
  const isFinishing = status === 'finishing';
  document.body.classList.remove('unread');
  document.title = `${t('sw_title')} · Zevovozo`;
  write('bar-name', t('sw_title'));
  write('bar-address', address);
  write('bar-back', t('sw_back_app'));
  const doing = phase === 'settling' ? 'sw_settling' : 'sw_running';
  const is = isFinishing ? 'sw_finishing' : isPaused ? 'sw_paused' : 'sw_login';
  // if the application can't be captured, only the error is shown
  write('bar-status', hindered ? '' : t(isRunning ? doing : is));
  const count = `${t('sw_screens')}: ${captured}`;
  const isSigningInAgain = isPaused && signingIn;
  const hint = isSigningInAgain
    ? 'sw_source_login'
    : isRunning || isPaused
      ? 'sw_hint_scan'
      : 'sw_hint_login';
  const told = isFinishing ? count : isRunning || isPaused ? `${count} · ${t(hint)}` : t(hint);
  write('bar-hint', hindered ? '' : told);

  next = isRunning ? 'pause' : needsLogin ? 'login' : loadFailed ? 'reload' : 'start';
  const labels: [when: boolean, key: CaptureWord][] = [
    [pending || isFinishing, 'working'],
    [loading && !isRunning, 'sw_loading'],
    [isRunning, 'pause'],
    [needsLogin, 'sw_login_again'],
    [loadFailed, 'request_retry'],
    [isPaused, 'sw_start'],
  ];
  write('bar-primary', t(labels.find(([when]) => when)?.[1] ?? 'sw_begin'));
  // a page nearly always loads during a capture, so loading doesn't disable "Pause" then
  primary.hidden = hindered;
  primary.disabled = pending || isFinishing || lost || (loading && !isRunning);
  stop.disabled = pending || isFinishing;
  write('bar-stop', t(isRunning || isPaused || isFinishing ? 'sw_stop' : 'cancel'));

  const error = lost ? 'sw_status_lost' : state.error;
  $('bar-error').hidden = !error;
  write('bar-error', error ? t(words.has(error) ? error : 'sw_error') : '');
}
