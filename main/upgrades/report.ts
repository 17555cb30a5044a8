import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { causeOf, sentenceOf } from '@tesselwick/shared/system-errors.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { PlainError } from '../base/plain-error.ts'

/** Something that wasn't brought over and stays untouched where it is. The person is told. */
export type Left = {
  /** Its full path. */
  where: string
  /** Why, in a short sentence that the person understands. */
  reason: string
  /** What the person calls it, if that isn't the last part of the path, such as a chat's title. */
  name?: string
  /** What only the log needs to say. */
  detail?: string
  /** The current version of something damaged. As long as it stays the same, another attempt would find the same. */
  stamp?: string
}

/**
 * The only result of a step of the upgrades, and of a move of a workspace. A step never throws because of one file: whatever it couldn't do
 * is in `left`, and the next launch tries it again.
 */
export type UpgradeReport = {
  /** One short sentence in the past tense for each thing done, with full paths. */
  done: string[]
  left: Left[]
}

export const emptyReport = (): UpgradeReport => ({ done: [], left: [] })

/** Joins several reports in order. */
export const joinedReports = (...reports: readonly UpgradeReport[]): UpgradeReport => ({
  done: reports.flatMap(({ done }) => done),
  left: reports.flatMap(({ left }) => left),
})

/** The reason for something that an error kept from being brought over. */
export function whyLeft(error: unknown): string {
  if (error instanceof PlainError) return error.message
  if (isOddlyNamed(error)) return 'Its name has letters that can’t be read. Give it another name, and then try again.'
  const cause = causeOf(error) ?? causeOf(error instanceof Error && error.cause)
  if (cause === 'forbidden') return 'It can’t be read. Your account has no access to it.'
  // The other wording is only about copying.
  if (cause === 'too large') return 'It’s too large.'
  return cause ? sentenceOf(cause) : `Tesselwick couldn’t bring it over (${messageOf(error)}).`
}

/** Whether the system didn't find a file because its name isn't valid text, and was changed by reading it. */
const isOddlyNamed = (error: unknown) =>
  codeOf(error) === 'ENOENT' && error instanceof Error && 'path' in error && String(error.path).includes('\uFFFD')

/** The reason for something whose name is taken in its new place. */
export const whyTaken = (taken: string): string =>
  `“${path.basename(path.dirname(taken))}” already has something else named “${path.basename(taken)}”.`
