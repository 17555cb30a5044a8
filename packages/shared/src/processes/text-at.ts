import { readFileSync } from 'node:fs'
import { attempt } from '../attempt.ts'

/** The text of a small file; empty if there is none. */
export const textAt = (file: string): string => attempt(() => readFileSync(file, 'utf8')) ?? ''
