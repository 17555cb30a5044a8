import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { z } from 'zod'
import { captureCall } from '../../base/turns/call-context.ts'
import { TRASHED_IF_REPLACED_BYTES } from '../file-system/trashing-fs.ts'
import { pathOutOfSandbox } from '../paths/sandbox-paths.ts'
import { CHANNEL_TOKEN_VARIABLE, CHANNEL_VARIABLE, openScriptChannel, type AnswerScript } from './script-channel.ts'

// What agents remove goes to the trash if it is the person's. The main thread decides that, since only there is a trash.

const RemovalSchema = z.enum(['trashed', 'kept', 'failed', 'left'])
/**
 * `kept`: something in it may not be changed. `failed`: it couldn't be moved to the trash, and stays. `left`: it isn't the person's, so
 * whoever removes it deletes it.
 */
export type Removal = z.infer<typeof RemovalSchema>

/** How a shell asks the main thread. */
export const RemovalRequestSchema = z.object({ removes: z.array(z.string()) })
/** No object: zod makes functions from text for those, which the interpreter refuses while a script runs. */
const RemovalsSchema = z.array(RemovalSchema)

export async function askRemoval(answerScript: AnswerScript, removes: readonly string[]): Promise<Removal[]> {
  const answer = await answerScript({ removes: [...removes] } satisfies z.input<typeof RemovalRequestSchema>)
  if ('error' in answer) throw new Error(answer.error.message)
  return RemovalsSchema.parse('result' in answer ? answer.result : undefined)
}

const REMOVALS_VARIABLE = 'TESSELWICK_REMOVALS'

const escaped = z.string().transform((text) => decodeURIComponent(text))
const ProgramRequestSchema = z.object({
  folder: escaped,
  names: z.array(escaped),
  recursive: z.boolean(),
  isReplaced: z.boolean().optional(),
})

/** Answers the `rm` and `mv` of the call's programs. They can ask for nothing else here, and for nothing that they couldn't delete themselves. */
export async function openRemovals(answerScript: AnswerScript): Promise<{ env: Record<string, string>; close: () => void }> {
  const inContext = captureCall()
  const answer: AnswerScript = (request) =>
    inContext(async () => {
      const { folder, isReplaced, names, recursive } = ProgramRequestSchema.parse(request)
      const places = names.map((name) => pathOutOfSandbox(path.resolve(folder, name)))
      const isLeft = await Promise.all(
        names.map((name, at) => (isReplaced ? isCopiedAnyway(places[at]) : isRefusedAnyway(name, places[at], recursive))),
      )
      const asked = places.filter((_, at) => !isLeft[at])
      const answers = (asked.length ? await askRemoval(answerScript, asked) : []).values()
      const letters = isLeft.map((left) => (left ? 'l' : (answers.next().value ?? 'left').slice(0, 1)))
      return { result: letters.join('') }
    })
  const { close, handOver } = await openScriptChannel(answer)
  const { [CHANNEL_TOKEN_VARIABLE]: token, [CHANNEL_VARIABLE]: address } = handOver.env
  return { env: { [REMOVALS_VARIABLE]: `${address}/${token}` }, close }
}

/** Whether Undo has a copy of a file that is replaced. */
const isCopiedAnyway = async (place: string) => ((await lstat(place).catch(() => undefined))?.size ?? 0) < TRASHED_IF_REPLACED_BYTES

/** The computer's own `rm` says why it removes none of these. */
async function isRefusedAnyway(name: string, place: string, recursive: boolean): Promise<boolean> {
  // Its name isn't UTF-8, so the app can't see it.
  if (place.includes('\uFFFD')) return false
  if (/(?:^|\/)\.{0,2}\/*$/.test(name.replace(/(?<=[^/])\/+$/, ''))) return true
  const stats = await lstat(place).catch(() => undefined)
  return !stats || (stats.isDirectory() && !recursive) || (name.endsWith('/') && !stats.isDirectory())
}
