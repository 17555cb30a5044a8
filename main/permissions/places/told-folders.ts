import os from 'node:os'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readJsonRecordSync, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { rm } from '../../base/files/own-data.ts'
import { runProgram } from '../../base/run-program.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { homeFolders } from './home-folders.ts'
import { knownFolders, KnownFoldersSchema, syncedFolders, type KnownFolders, type System } from './known-folders.ts'

// What the system last said about where it keeps the person's folders, by home folder. It is kept on the disk, because asking can take a
// moment for which no rule can wait, and because folders that moved since still hold what the person had closed.

const ToldSchema = z.object({
  now: KnownFoldersSchema,
  earlier: z.partialRecord(KnownFoldersSchema.keyType, z.array(z.string())),
  /** The system has never answered. Until it does, `earlier` holds all places where the folders may be, so that these can be closed. */
  isSupposed: z.boolean().optional(),
})
type Told = z.infer<typeof ToldSchema>

export const toldFile = () => path.join(getWorkspaceConfig().userDataDir, 'known-folders.json')

/** Undefined until the system has answered for the first time. */
export function toldFolders(home: string = os.homedir()): Told | undefined {
  const read = readJsonRecordSync(toldFile())
  return read.kind === 'read' ? toldIn(read.record, home) : undefined
}

const toldIn = (record: Record<string, unknown>, home: string) => ToldSchema.safeParse(record[home]).data

const ASK_AGAIN_AFTER_MS = 10_000
let asked: { at: number; file: string; answer: Promise<void> } | undefined

/**
 * Settles once it is known where the person's folders are. Agents must wait for this, or they could read a folder that is closed. A later
 * call asks the system again without waiting for the answer.
 */
export async function foldersAreTold(asking: Asking = {}): Promise<void> {
  const file = toldFile()
  if (asked?.file !== file || Date.now() - asked.at >= ASK_AGAIN_AFTER_MS) {
    asked = { at: Date.now(), file, answer: askSystem(file, asking) }
    // Whoever waits for it hears of a failure. For the others, the last answer holds.
    asked.answer.catch(() => {})
  }
  const isTold = () => homeFolders().every((home) => toldFolders(home))
  if (isTold()) return
  await asked.answer
  if (isTold()) return
  asked = undefined
  throw new Error('This computer doesn’t say where your documents, desktop and downloads are, so nothing is open to the agent. Try again.')
}

type Asking = Partial<Omit<System, 'home'>>

async function askSystem(
  file: string,
  { environment: ownEnvironment = process.env, platform = process.platform, run = runProgram }: Asking,
): Promise<void> {
  const [own, ...others] = homeFolders()
  const ask = async (home: string, environment = {}) => [home, await knownFolders({ environment, home, platform, run })] as const
  const answers = await Promise.all([ask(own, ownEnvironment), ...others.map((home) => ask(home))])
  const read = readJsonRecordSync(file)
  // Nothing can be kept of a damaged file.
  if (read.kind === 'unreadable' && codeOf(read.cause) === undefined) await rm(file, { force: true })
  await updateJsonRecord(file, (record) => {
    const changed = answers.flatMap(([home, now]) => {
      const told = toldIn(record, home)
      // Some companies block the programs that could tell. Agents must start all the same.
      if (!now) return told || platform !== 'win32' ? [] : [[home, supposedFrom(ownEnvironment)]]
      const before = told?.isSupposed ? undefined : told
      return isDeepStrictEqual(before?.now, now) ? [] : [[home, { now, earlier: earlierThan(now, before) }]]
    })
    return changed.length ? Object.fromEntries(changed) : undefined
  })
}

function supposedFrom(environment: NonNullable<System['environment']>): Told {
  const places = syncedFolders(environment)
  return { now: {}, earlier: Object.fromEntries(KnownFoldersSchema.keyType.options.map((key) => [key, places])), isSupposed: true }
}

function earlierThan(now: KnownFolders, before: Told | undefined): Told['earlier'] {
  const keys = KnownFoldersSchema.keyType.options
  return Object.fromEntries(
    keys.flatMap((key) => {
      const places = new Set([...(before?.earlier[key] ?? []), ...(before?.now[key] ? [before.now[key]] : [])])
      places.delete(now[key] ?? '')
      return places.size ? [[key, [...places]]] : []
    }),
  )
}
