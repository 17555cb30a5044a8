import os from 'node:os'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { chatTempsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { z } from 'zod'
import { packFolder } from '../../src/shared/packed-folder.ts'
import { ensureFilesFolder, filesFolderPath, outputFolderPath } from '../permissions/places/output-folder.ts'
import { distinct } from '../base/live-read.ts'
import { procedure, type ErrorMakers } from '../base/procedures.ts'
import { runProgram } from '../base/run-program.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../base/workspace-config.ts'
import { sentence } from './actions/file-actions.ts'
import { thisDisk } from './disk/disk.ts'
import { followRefusingDisks } from './disk/refusing-disks.ts'
import { findNames, NamesWantedSchema } from './folders/find-names.ts'
import { followComputerFolder } from './folders/follow-folder.ts'
import { readComputerFolder } from './folders/read-folder.ts'
import { folderServices } from './folders/services.ts'
import { locateComputerPath } from './folders/typed-path.ts'
import { createComputerPlaces } from './places/places.ts'
import { fileTitles } from './text/titles.ts'
import type { ViewRule } from './view-rule.ts'

/** Whose access the listing shows: that of a chat, or of the window itself. */
const folderAsked = z.object({ id: z.union([ChatIdSchema, z.literal(WINDOW_ID)]), path: z.string() })

/** What windows ask about the computer's folders, under `workspace.computer`. */
export function createComputerProcedures(viewRule: () => ViewRule) {
  const services = () => folderServices({ disk: thisDisk, viewRule })
  const { computerDrives, computerPlaces, followDisks } = createComputerPlaces({
    disk: thisDisk,
    platform: process.platform,
    home: os.homedir(),
    run: runProgram,
    environment: process.env,
    outputFolder: () => (hasWorkspaceConfig() ? outputFolderPath() : undefined),
  })
  const listComputerFolder = async ({ id, path }: z.infer<typeof folderAsked>) =>
    (await readComputerFolder({ chatId: id, path }, services())).folder
  return {
    list: procedure.input(folderAsked).handler(async ({ errors, input }) => {
      try {
        return await listComputerFolder(input)
      } catch (error) {
        throw await folderError(error, errors)
      }
    }),
    live: {
      /** Finds files by their names, however deep they lie. Sends the best so far, until everything was looked through. */
      find: procedure.input(NamesWantedSchema).handler(({ input, signal }) => distinct(findNames(input, services(), { signal }))),
      disks: procedure.handler(({ signal }) => followDisks(signal)),
      refusingDisks: procedure.handler(({ signal }) => followRefusingDisks({ platform: process.platform, drives: computerDrives }, signal)),
      /** Sends the folder first, and then its changes. */
      list: procedure.input(folderAsked).handler(async function* ({ errors, input: { id, path }, signal = new AbortController().signal }) {
        try {
          for await (const event of followComputerFolder({ chatId: id, path }, services(), signal)) yield await packFolder(event, nextTurn)
        } catch (error) {
          throw await folderError(error, errors)
        }
      }),
    },
    /** Finds the place that a person typed. */
    locate: procedure.input(z.object({ typed: z.string() })).handler(({ input: { typed } }) => locateComputerPath(typed, services())),
    /** The titles of pages and Markdown files, keyed by path. Files without a title are left out. */
    titles: procedure.input(z.object({ paths: z.array(z.string()) })).handler(({ input: { paths } }) => fileTitles(paths, services())),
    places: procedure.handler(async () => ({ ...(await computerPlaces()), ...chatFolders() })),
    /** The folder for finished files, which is made if it is missing. */
    filesFolder: procedure.handler(async () => {
      await ensureFilesFolder()
      return { path: filesFolderPath() }
    }),
    drives: procedure.handler(computerDrives),
  }
}

/**
 * The folders in which chats have their files: each chat has its own folder there, named by its id. What agents make in those of `onlyHere`
 * doesn't travel with the workspace.
 */
function chatFolders(): { chatFolders: string[]; onlyHere: string[] } {
  if (!hasWorkspaceConfig()) return { chatFolders: [], onlyHere: [] }
  const { chatsDir, workFoldersDir, workspaceMachineDir } = getWorkspaceConfig()
  const onlyHere = [workFoldersDir, chatTempsDirIn(workspaceMachineDir)]
  return { chatFolders: [...onlyHere, chatsDir], onlyHere }
}

async function folderError(error: unknown, errors: ErrorMakers): Promise<unknown> {
  const { code } = error as NodeJS.ErrnoException
  if (code === 'ENOENT') return errors.NOT_FOUND({ message: 'This folder is no longer there', cause: error })
  if (code === 'ENOTDIR') return errors.NOT_FOUND({ message: 'This is not a folder', cause: error })
  return code ? errors.FILE_SYSTEM_ERROR({ message: (await sentence(error, '', 'read')).message, cause: error }) : error
}
