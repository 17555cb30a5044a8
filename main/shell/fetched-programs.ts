import { joint } from '@tesselwick/shared/joint.ts'

/** Programs that the app fetches when agents first need them. */
export type FetchedProgram = 'LibreOffice' | 'uv'

/** Rejects with the reason, in words for the agent. */
export type FetchProgram = (name: FetchedProgram, progress: (line: string) => void) => Promise<void>

/**
 * Fetches and installs a program. The main thread does this for every thread: its requests follow the computer's network settings, and it
 * knows what quitting would cut off.
 */
export const fetchProgram = joint<FetchProgram>('fetchProgram', () => Promise.reject(new Error('nothing can be fetched here')))
