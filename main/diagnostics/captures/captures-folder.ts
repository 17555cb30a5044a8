import path from 'node:path'

/** Where the pictures that a developer takes of windows lie. Agents may look at what is here, and at nothing beside it. */
export const capturesFolderIn = (userDataDir: string): string => path.join(userDataDir, 'captures', 'taken')
