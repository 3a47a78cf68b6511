// This code runs on the owner's website, never in the app: the snippet contains the function as text. So the function
// imports nothing and uses only its parameters.

interface Player extends HTMLElement {
  /** Exists once the player's own script has loaded. */
  startConversation?(): unknown;
}

interface Settings {
  camera_on_start?: unknown;
  display_mode?: unknown;
  aspect_ratio?: unknown;
  start_position?: unknown;
  start_label?: unknown;
  visual_disclosure?: unknown;
}

/** Lays a start button and a notice over the player until a call begins. Returns a function that removes them. */
export function attachAvatarStart(
  player: Player,
  settings: Settings,
  words: { join: string; disclosure: string },
  poster = '',
  beforeStart?: () => unknown,
): () => void {
  const place = player.parentElement;
  if (!place) return () => {};
  player.setAttribute('camera-on-start', settings.camera_on_start === false ? 'off' : 'on');
  player.setAttribute(
    'expand-options',
    JSON.stringify({
      enabled: settings.display_mode === 'modal',
      custom_aspect: settings.aspect_ratio || '16:9',
    }),
  );
  if ((settings.start_position || 'center') !== 'center') return () => {};

  let isRemoved = false;
  let isStarting = false;
  const overlay = document.createElement('div');
  overlay.setAttribute('data-avatar-start', '');
  overlay.hidden = true;
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = String(settings.start_label || words.join);
  button.style.cssText =
    'position:relative;min-height:56px;max-width:100%;padding:12px 28px;border:0;border-radius:999px;background:#fff;color:#151a2a;font:600 17px/1.3 system-ui,sans-serif;cursor:pointer';
  const notice = document.createElement('p');
  notice.textContent = String(settings.visual_disclosure || words.disclosure);
  notice.style.cssText =
    'position:relative;margin:0;max-width:36em;color:#fff;font:400 14px/1.5 system-ui,sans-serif;text-align:center;text-shadow:0 1px 3px #000';
  if (/^https:\/\//i.test(poster)) {
    const picture = document.createElement('img');
    picture.alt = '';
    picture.referrerPolicy = 'no-referrer';
    picture.src = poster;
    picture.style.cssText =
      'position:absolute;inset:0;width:100%;height:100%;object-fit:cover;opacity:.7;border-radius:inherit';
    overlay.append(picture);
  }
  overlay.append(button, notice);
  place.append(overlay);

  function show() {
    if (isRemoved) return;
    isStarting = false;
    button.disabled = false;
    player.inert = true;
    overlay.hidden = false;
    overlay.style.cssText =
      'position:absolute;inset:0;z-index:1;display:flex;flex-direction:column;align-items:center;justify-content:center;gap:16px;padding:24px;box-sizing:border-box;border-radius:inherit;background:#151a2a';
  }
  function hide() {
    player.inert = false;
    overlay.hidden = true;
    overlay.style.display = 'none';
  }
  async function start() {
    if (isRemoved || isStarting || !player.startConversation) return;
    isStarting = true;
    button.disabled = true;
    if (beforeStart) {
      let answer;
      try {
        answer = await beforeStart();
      } catch {
        // the call begins even if the website's own `beforeStart` fails
      }
      if (isRemoved) return;
      if (answer === false) {
        isStarting = false;
        button.disabled = false;
        return;
      }
    }
    hide();
    try {
      await player.startConversation();
    } catch {
      show();
    }
  }
  const modeChanged = (event: Event) =>
    (event as CustomEvent<{ mode?: string } | null>).detail?.mode === 'idle' ? show() : hide();
  const heard: [string, (event: Event) => void][] = [
    ['tavus:ready', show],
    ['tavus:mode-change', modeChanged],
    ['tavus:conversation-started', hide],
    ['tavus:error', hide],
  ];
  for (const [name, hear] of heard) player.addEventListener(name, hear);
  button.addEventListener('click', start);
  if (player.startConversation) show();

  return () => {
    isRemoved = true;
    for (const [name, hear] of heard) player.removeEventListener(name, hear);
    button.removeEventListener('click', start);
    hide();
    overlay.remove();
  };
}
