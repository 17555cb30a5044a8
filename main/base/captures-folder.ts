import path from 'node:path'

/** Where the pictures that a developer takes of windows lie. An agent may look at those that the person names to its chat. */
export const capturesFolderIn = (userDataDir: string): string => path.join(userDataDir, 'captures', 'taken')

const CAPTURE_NAME = /capture-\d{4}-\d\d-\d\d-\d\d-\d\d-\d\d-\d{3}(?:-\d{1,2})?\.png/
/** Also how captures lie in the folders of pictures from before an edit and of those that wait for the Trash. */
export const CAPTURE_NAME_PATTERN = new RegExp(`^${CAPTURE_NAME.source}$`)

/** The captures whose paths stand in a text. */
export function capturesNamedIn(text: string, userDataDir: string): string[] {
  const names = new Set(text.match(new RegExp(CAPTURE_NAME, 'g')))
  return Array.from(names, (name) => path.join(capturesFolderIn(userDataDir), name)).filter((file) => text.includes(file))
}
