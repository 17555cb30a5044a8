import os from 'node:os'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { memoryFolder, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { VERSIONS_FOLDERS } from '@tesselwick/shared/versions-folder.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { FileTouch } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { FOLDER_VARIABLES } from '../../../permissions/places/folder-variables.ts'
import { filedProjectFolder } from '../../../permissions/grants/project-folders.ts'
import { filesFolderPath } from '../../../permissions/places/output-folder.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { workspaceSkillsDir } from '../../../base/skills/skill-sources.ts'
import type { Layout } from '../../../shell/contracts.ts'
import { linkTargetMapper } from '../../../shell/paths/layout.ts'
import { statsOf } from '../../seen-files.ts'
import type { ParsedCommand } from '../shell-parser.ts'
import type { Touched } from './changed-files.ts'
import { foldersEntered, NAMED_PATHS_CHECKED, placesOf, sharedPlacesNamed, type NamingFrom } from './named-paths.ts'
import { isTheWork } from './the-work.ts'

// Lists the files that a shell call made, changed, removed or read. What it changed is known from the system's reports (`changed-files.ts`), or
// else from a look at the folders that it names (`look-around.ts`). What it read is taken from its text.

const FILES_KEPT = 100

type MayRead = (hostPath: string) => boolean

export type Watch = NamingFrom & {
  /** The folders that the command changes into. */
  entered: string[]
  /** The work folder comes first. */
  places: string[]
  startedAt: number
  mayRead: MayRead
}

/** Finds the chat's folders to look at before and after a command. */
export async function watchChatFolders(chatId: ChatId, command: ParsedCommand, layout?: Layout): Promise<Watch> {
  const [work, files, project] = [workDir(chatId), filesFolderPath(), await filedProjectFolder(chatId)]
  const skills = workspaceSkillsDir(getWorkspaceConfig())
  const variables = {
    HOME: os.homedir(),
    [FOLDER_VARIABLES.work]: work,
    [FOLDER_VARIABLES.workspaceSkills]: skills,
    [FOLDER_VARIABLES.files]: files,
    ...(project && { [FOLDER_VARIABLES.project]: project }),
  }
  const shared = [files, memoryFolder(), skills, ...(project ? [project] : [])]
  const byRules = layout && {
    meant: linkTargetMapper(layout),
    mayRead: (hostPath: string) => reachOf(layout.rules, hostPath, 'read').level === 'allow',
  }
  return watchCall(command, { home: os.homedir(), shared, variables, work, ...byRules })
}

export function watchCall(
  command: ParsedCommand,
  { mayRead = () => true, shared, ...from }: NamingFrom & { shared: readonly string[]; mayRead?: MayRead | undefined },
): Watch {
  const entered = foldersEntered(command, from)
  const places = [from.work, ...sharedPlacesNamed(command.text, { ...from, entered, shared })]
  return { ...from, entered, mayRead, places, startedAt: Date.now() }
}

type FileTouches = {
  /** What the call changed comes first. */
  files: FileTouch[]
  /** How many files are left out. */
  moreFiles?: number
  /** How many it changed, including those that are left out. */
  changedFiles: number
}

/** Returns the files that the call touched. */
export async function fileTouches(watch: Watch, { command, touched }: { command: string; touched: Touched }): Promise<FileTouches> {
  const versions = VERSIONS_FOLDERS.map((name) => path.join(watch.work, name))
  const isOwn = (place: string) => versions.some((folder) => isAtOrIn(folder, place))
  const changed = Array.from(touched, ([file, change]): FileTouch => ({ change, path: file, via: 'disk' })).filter(
    (touch) => !isOwn(touch.path),
  )
  const bases = [watch.work, ...watch.entered]
  const named = wordsOfReaders(command).flatMap((word) => placesOf(word, { ...watch, bases }))
  const readable = [...new Set(named)]
    .filter((place) => !touched.has(place) && isTheWork(place) && !isOwn(place))
    .slice(0, NAMED_PATHS_CHECKED)
    .filter((place) => !isOnSilentDisk(place))
  const all = [...changed, ...(await filesAmong(readable, watch.mayRead))]
  return {
    files: all.slice(0, FILES_KEPT),
    ...(all.length > FILES_KEPT && { moreFiles: all.length - FILES_KEPT }),
    changedFiles: changed.length,
  }
}

/** Programs that read the files in their arguments. */
const READERS = new Set(
  'awk bat cat column csvlook cut diff egrep file fgrep grep head jq less md5sum more nl od open pdftotext rg sed sha256sum sort stat strings tac tail uniq wc xxd zcat'.split(
    ' ',
  ),
)

/** A word with its quotes, which may contain spaces. */
const WORD = /(?:"[^"]*"|'[^']*'|\\.|[^\s"'\\])+/g

function wordsOfReaders(command: string): string[] {
  return command.split(/[|;&\n]+/).flatMap((segment) => {
    const [program = '', ...words] = segment.match(WORD) ?? []
    return READERS.has(program) ? words.filter((word) => !word.startsWith('-')).map((word) => word.replace(/\\(?=\s)|["']/g, '')) : []
  })
}

/** Reads leave no trace on the disk, so they are taken from the command's text. */
async function filesAmong(places: readonly string[], mayRead: MayRead): Promise<FileTouch[]> {
  const found = await Promise.all(places.map(async (place) => (await statsOf(place))?.isFile() === true && mayRead(place)))
  return places.flatMap((place, index): FileTouch[] => (found[index] ? [{ change: 'read', path: place, via: 'command' }] : []))
}
