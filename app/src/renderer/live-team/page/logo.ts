const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" rx="15" fill="#6c8cff"/><path d="M19 20h26L19 44h26" fill="none" stroke="#fff" stroke-width="7" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

export const LOGO = `data:image/svg+xml,${encodeURIComponent(drawing)}`;
