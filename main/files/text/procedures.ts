import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { TextEditSchema } from '../../../src/shared/text-edits.ts'
import { hearDisks, isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { placeNow } from '../../base/files/moves.ts'
import { procedure } from '../../base/procedures.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { FileActionServices } from '../actions/services.ts'
import { sentence, toSentence } from '../actions/file-actions.ts'
import { isRefusal, whyFailed, whyShut } from '../actions/why-failed.ts'
import { folderSize } from '../folder-size.ts'
import { folderServices } from '../folders/services.ts'
import { createRenamedPlaces, findText, takenByAgents } from '../renamed-places.ts'
import { writingSince } from '../../shell/changes/writing-since.ts'
import { watchHostFile } from '../watch-host-file.ts'
import { mayOpen } from '../may-open.ts'
import { PROTECTION_ERRORS, writeOrBlock } from '../write-or-block.ts'
import { addFile } from './add-file.ts'
import { isBeingWritten } from './being-written.ts'
import { isCheckedOut } from './checked-out.ts'
import { setAsideOf } from './set-aside.ts'
import { fileOf, isKnownText, reach, readNewerText, readText, TextFileError, versionOf, writeText } from './text-files.ts'

const FORBIDDEN = { message: 'Tesselwick saves its own data there.' }
const TOO_LARGE = { message: 'This file is too large to be opened whole' }
const reading = procedure.errors({ FORBIDDEN, TOO_LARGE })
const writing = procedure.errors({
  ...PROTECTION_ERRORS,
  FORBIDDEN,
  TOO_LARGE,
  BEING_WRITTEN: { message: 'Another program is still writing this file.' },
  FOLDER_GONE: { message: 'Tesselwick can’t find this file’s folder. If it’s on a disk, connect that.' },
  UNSAVEABLE_ENCODING: { message: 'Tesselwick can’t save files in this text format' },
  CANNOT_WRITE: { message: 'This file couldn’t be saved' },
})

const NO_TEXT = versionOf('')

const ofPath = z.object({ path: z.string() })
/** Since when, in milliseconds, a window has had the file at its path; what its editor last read or wrote, and where. */
const OpenSinceSchema = z.object({ since: z.number(), version: z.string().optional(), knownAt: z.string().optional() })
const ofPaths = z.object({ paths: z.array(z.string()) })
const added = z.union([
  z.object({ folder: z.string(), from: z.string() }),
  z.object({ folder: z.string(), name: z.string(), content: z.base64() }),
])

/** Reads and writes the text of the person's files, and gives facts about files and folders, under `files`. */
export function createFileProcedures(services: Pick<FileActionServices, 'confirmedBlock' | 'disk' | 'leftovers' | 'viewRule'>) {
  const { confirmedBlock, disk, leftovers, viewRule } = services
  const renamedPlaces = createRenamedPlaces()
  const textServices = () => folderServices({ disk, viewRule })

  /** Runs an action that writes into a folder, and tells the window why it failed. */
  async function into<Answer>(folder: string, errors: WritingErrors, write: () => Promise<Answer>): Promise<Answer> {
    const outcome = await writeOrBlock(folder, write, confirmedBlock)
    if (outcome.ok) return outcome.value
    if ('blocked' in outcome) throw errors.WINDOWS_PROTECTION({ data: outcome.blocked })
    const { error } = outcome
    if (error instanceof TextFileError) throw errors[error.code]({ cause: error })
    throw errors.CANNOT_WRITE({ message: messageOf(error), cause: error })
  }

  /** Runs an action that reads a file, and tells the window why it failed. */
  async function from<Answer>(at: string, errors: ReadingErrors, read: () => Promise<Answer>): Promise<Answer> {
    try {
      return await read()
    } catch (error) {
      if (error instanceof TextFileError) throw errors[error.code === 'TOO_LARGE' ? 'TOO_LARGE' : 'FORBIDDEN']({ cause: error })
      const why = await whyFailed(error, at, 'read')
      throw errors[codeOf(error) === 'ENOENT' ? 'NOT_FOUND' : 'FILE_SYSTEM_ERROR']({
        message: `“${path.basename(at)}” couldn’t be read: ${why}.`,
        cause: error,
      })
    }
  }

  return {
    read: reading
      .input(ofPath.extend({ isOpened: z.boolean().optional(), mostChars: z.int().optional() }))
      .handler(({ errors, input: { path: at, ...reading } }) => from(at, errors, () => readText(at, textServices(), reading))),
    readNewer: reading
      .input(ofPath.extend({ version: z.string(), knownAt: z.string().optional() }))
      .handler(({ errors, input }) => from(input.path, errors, () => readNewerText(input, textServices()))),
    write: writing
      .input(
        ofPath.extend({
          content: z.union([z.string(), z.array(TextEditSchema)]),
          baseVersion: z.string().optional(),
          knownAt: z.string().optional(),
        }),
      )
      .handler(({ errors, input }) => into(path.dirname(input.path), errors, () => writeText(input, textServices()))),
    addFile: writing.input(added).handler(({ errors, input }) =>
      into(input.folder, errors, async () => {
        const added = 'from' in input ? input : { ...input, content: Buffer.from(input.content, 'base64') }
        try {
          return await addFile(added, { ...textServices(), leftovers })
        } catch (error) {
          if (!isRefusal(error)) throw error
          const why = await whyShut(input.folder)
          const thing = 'from' in input ? input.from : path.join(input.folder, input.name)
          throw why ? new Error(toSentence(why), { cause: error }) : await sentence(error, thing, 'read')
        }
      }),
    ),
    live: {
      /** When the file was last changed: once at the start, and after each change. Null while there is no file. */
      info: procedure.input(ofPath.extend({ intervalMs: z.number().min(50).optional() })).handler(async function* ({
        input,
        signal = new AbortController().signal,
      }) {
        for await (const facts of watchHostFile({ ...input, disk }, signal)) {
          // The disk has just answered. Whoever has these facts can count on the file being found if it moves with its folder.
          if (facts && facts.trouble === undefined) await renamedPlaces.remember(input.path)
          yield facts
        }
      }),
    },
    /**
     * Where something went that is no longer at its path: what moved, alone or with everything in it. Another program's moves are only known
     * if it just gave something another name. Null if nothing is known. For a file that is `open`, older moves don't count, nor does a place
     * where another text is now. An open text is also found if another one has taken its name.
     */
    moved: procedure.input(ofPath.extend({ open: OpenSinceSchema.optional() })).handler(async ({ input: { open, path: from } }) => {
      await hearDisks([from])
      if (isOnSilentDisk(from)) return null
      const { knownAt = from, version } = open ?? {}
      const file = version === undefined ? undefined : fileOf({ path: knownAt, version })
      const taken = file && (await takenByAgents(file, await withoutLinks(knownAt)))
      if (taken !== undefined) return { from, to: taken }
      const was = await withoutLinks(from)
      const to = placeNow(was, open?.since)
      const moved = to === was ? ((await renamedPlaces.find(from, file)) ?? (await movedText())) : { from, to }
      if (!moved || version === undefined) return moved
      // A folder that is found may be another one with an older copy.
      const there = path.join(moved.to, path.relative(moved.from, from))
      return (await isKnownText({ knownAt, path: there, version }, textServices()).catch(() => false)) ? moved : null

      async function movedText() {
        if (!open || version === undefined || version === NO_TEXT) return null
        const to = await findText(from, open.since, async (place) => (await readText(place, textServices())).version === version)
        return to === undefined ? null : { from, to }
      }
    }),
    /** The versions of a file that a sync service has put beside it. */
    setAside: procedure
      .input(ofPath.extend({ others: z.array(z.string()).optional() }))
      .handler(({ input }) => setAsideOf(input.path, textServices(), input.others)),
    /** Whether another program may still write to a file. */
    isBeingWritten: procedure.input(ofPath).handler(async ({ input }) => isBeingWritten(await reach(input.path, textServices()))),
    /** Whether git has what a file holds now. */
    isCheckedOut: procedure.input(ofPath).handler(async ({ input }) => isCheckedOut(await reach(input.path, textServices()))),
    /** When the agent's command began that has just written a file, in milliseconds. Null if it was none. */
    writingSince: procedure.input(ofPath).handler(async ({ input }) => (await writingSince(await withoutLinks(input.path))) ?? null),
    /** The paths at which nothing exists. Lists no folders, since the system may ask the person about that. */
    missing: procedure.input(ofPaths).handler(async ({ input: { paths } }) => {
      const isMissing = await fewAtOnce(paths, 8, (at) =>
        disk.look('examine', { at }).then(
          () => false,
          (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? ''),
        ),
      )
      return { missing: paths.filter((_, index) => isMissing[index]) }
    }),
    /** The paths that the account may not open. */
    closed: procedure.input(ofPaths).handler(async ({ input: { paths } }) => {
      const isOpen = await fewAtOnce(paths, 8, (at) => mayOpen(at, disk))
      return { closed: paths.filter((_, index) => !isOpen[index]) }
    }),
    copyToClipboard: procedure.input(ofPaths).handler(async ({ errors, input: { paths } }) => {
      const { copyFiles } = getWorkspaceConfig()
      if (!copyFiles) throw new Error('There is no clipboard here')
      await copyFiles(paths).catch((cause: Error) => {
        // The system's own message may name a program to install.
        throw errors.FILE_SYSTEM_ERROR({ message: cause.message, cause })
      })
    }),
    folderSize: procedure.input(ofPath).handler(({ input, signal }) => folderSize(input.path, { disk, signal })),
  }
}

/** Follows the links in a path as far as it still exists, since moves are known by the files' own places. */
async function withoutLinks(at: string): Promise<string> {
  try {
    return await realpath(at)
  } catch {
    const folder = path.dirname(at)
    return folder === at ? at : path.join(await withoutLinks(folder), path.basename(at))
  }
}

type ReadingErrors = Parameters<Parameters<typeof reading.handler>[0]>[0]['errors']
type WritingErrors = Parameters<Parameters<typeof writing.handler>[0]>[0]['errors']
