const colours = 6;

/** An agent keeps its colour everywhere: it comes from the id. */
export function paintAvatar(place: HTMLElement, { id, name }: { id: string; name: string }) {
  const sum = Array.from(id, (character) => character.charCodeAt(0)).reduce((total, code) => total + code, 0);
  const [initial = '?'] = name.trim();
  place.className = `avatar a${(sum % 997) % colours}`;
  place.textContent = initial.toUpperCase();
  place.ariaHidden = 'true';
}
