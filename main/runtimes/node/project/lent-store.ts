import { createHash } from 'node:crypto'
import { existsSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { z } from 'zod'
import { captureFor } from '../../../base/capture-exception.ts'
import { hearDisks, isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { withMachineLock } from '../../machine-lock.ts'
import { modulesRecord, writeStoreDir, type ModulesRecord } from './modules-record.ts'

// pnpm changes a project's modules only if they come from its own store. Otherwise it refuses, or deletes and reinstalls all of them. The
// person's store is closed to agents, so for each run of theirs the project's record names the agents' store, and then the person's again.

const captureException = captureFor('lent-store')

/** The folder within a store in which the app's version of pnpm keeps packages. */
const STORE_VERSION = 'v11'

const NoteSchema = z.object({ project: z.string(), store: z.string(), storeDir: z.string() })

type Run<Answer> = (settings: Record<string, string>) => Promise<Answer>

/** Runs pnpm with another store than the project's, and with the settings by which the project was installed. Call it within `aloneIn`. */
export async function withLentStore<Answer>(project: string, store: string, run: Run<Answer>): Promise<Answer> {
  const record = modulesRecord(project)
  const { storeDir } = record
  if (storeDir === undefined || isAtOrIn(store, storeDir)) return run({})
  const note = noteOf(project)
  writeWholeFile(note, JSON.stringify({ project, store, storeDir } satisfies z.input<typeof NoteSchema>))
  try {
    writeStoreDir(project, path.join(store, STORE_VERSION))
    return await run(layoutSettings(project, record))
  } finally {
    giveBack(note)
  }
}

/** Whether a project's packages were installed from another store. */
export function usesOtherStore(project: string, store: string): boolean {
  const { storeDir } = modulesRecord(project)
  return storeDir !== undefined && !isAtOrIn(store, storeDir)
}

/** Where a project's packages are if that is outside of its `node_modules`. With another store, pnpm would move them. */
export function packagesElsewhere(project: string): string | undefined {
  const folder = virtualStore(project, modulesRecord(project))
  return isAtOrIn(path.join(project, 'node_modules'), folder) ? undefined : folder
}

const virtualStore = (project: string, { virtualStoreDir = '.pnpm' }: ModulesRecord) =>
  path.resolve(project, 'node_modules', virtualStoreDir)

/** With any other of these settings, pnpm would delete and reinstall all modules. */
function layoutSettings(project: string, record: ModulesRecord): Record<string, string> {
  const { hoistPattern = [], nodeLinker, publicHoistPattern = [], virtualStoreDirMaxLength } = record
  return {
    pnpm_config_hoist_pattern: JSON.stringify(hoistPattern),
    pnpm_config_public_hoist_pattern: JSON.stringify(publicHoistPattern),
    pnpm_config_virtual_store_dir: virtualStore(project, record),
    ...(nodeLinker && { pnpm_config_node_linker: nodeLinker }),
    ...(virtualStoreDirMaxLength && { pnpm_config_virtual_store_dir_max_length: String(virtualStoreDirMaxLength) }),
  }
}

const PAUSE_MS = 200

/** Waits until no other chat changes the project's modules. */
export async function aloneIn<Answer>(project: string, work: () => Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
  const note = noteOf(project)
  for (;;) {
    const done = await withMachineLock(lockOf(note), async () => {
      // The run before this one may have been cut off.
      giveBack(note)
      return { answer: await work() }
    })
    if (done) return done.answer
    await pause(PAUSE_MS, undefined, { signal })
  }
}

/** Corrects the records of projects in which a run was cut off, such as by a crash. */
export async function giveBackStores(runtimeDir: string): Promise<void> {
  const folder = notesIn(runtimeDir)
  const notes = (existsSync(folder) ? readdirSync(folder) : [])
    .filter((name) => name.endsWith('.json'))
    .map((name) => path.join(folder, name))
  // The run may have been cut off because the project's disk had stopped answering.
  if (notes.length) await hearDisks()
  for (const note of notes) await withMachineLock(lockOf(note), async () => giveBack(note)).catch(captureException)
}

/** No agent can write there. */
const notesIn = (runtimeDir: string) => path.join(runtimeLayout(runtimeDir).sandbox, 'lent-stores')

const noteOf = (project: string) =>
  path.join(notesIn(getWorkspaceConfig().runtimeDir), `${createHash('sha256').update(project).digest('hex').slice(0, 16)}.json`)

const lockOf = (note: string) => `${note}.lock`

/** If the record can't be written now, the note stays for the next run or start. */
function giveBack(note: string): void {
  if (!existsSync(note)) return
  try {
    const lent = NoteSchema.safeParse(jsonOf(readWholeNow(note).toString())).data
    // Its disk may come back.
    if (lent && (isOnSilentDisk(lent.project) || !existsSync(lent.project))) return
    if (lent && isAtOrIn(lent.store, modulesRecord(lent.project).storeDir ?? '')) writeStoreDir(lent.project, lent.storeDir)
    rmSync(note, { force: true })
  } catch (error) {
    captureException(error)
  }
}
