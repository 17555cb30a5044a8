import { readdirSync } from 'node:fs'
import { attempt } from '@tesselwick/shared/attempt.ts'

/** The names in a folder. None if it is missing or can't be listed. */
export const namesIn = (folder: string): string[] => attempt(() => readdirSync(folder)) ?? []
