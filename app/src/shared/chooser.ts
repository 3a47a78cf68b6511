// The app's own chooser of folders and files, for desktops that have none.

/** What the owner is asked to choose. */
export type Choice = { kind: 'folder' } | { kind: 'files' } | { kind: 'save'; suggestedPath: string };
