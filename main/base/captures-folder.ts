import path from 'node:path'

/**
 * Returns the folder with screenshots that a developer takes of windows. An agent may look at those that the person mentions in its chat.
 */
export const capturesFolderIn = (userDataDir: string): string => path.join(userDataDir, 'captures', 'taken')

const CAPTURE_NAME = /capture-\d{4}-\d\d-\d\d-\d\d-\d\d-\d\d-\d{3}(?:-\d{1,2})?\.png/
/** Also matches captures in the folders for pictures before an edit and for those waiting to be deleted. */
export const CAPTURE_NAME_PATTERN = new RegExp(`^${CAPTURE_NAME.source}$`)

/** Returns the captures whose paths appear in a text. */
export function capturesNamedIn(text: string, userDataDir: string): string[] {
  const names = new Set(text.match(new RegExp(CAPTURE_NAME, 'g')))
  return Array.from(names, (name) => path.join(capturesFolderIn(userDataDir), name)).filter((file) => text.includes(file))
}
