import { existsSync, lstatSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import { VERSIONS_FOLDERS } from '@tesselwick/shared/versions-folder.ts'
import type { Level, Rule, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { keptElsewhereFor, placesOutsideHome } from '../../base/files/own-data.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { projectsDir } from '../../permissions/places/output-folder.ts'
import { skillSourceRoots } from '../../permissions/places/skill-folders.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { capturesFolderIn } from '../../base/captures-folder.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import type { Layout } from '../contracts.ts'
import { appDataFolders } from '../../permissions/grants/folder-access.ts'
import type { ToolFolders } from '../environment/tool-folders.ts'
import { gitControlFilesIn } from './repositories.ts'
import { chosenTempFolders } from './spelling.ts'

type OfChat = {
  chatHostRoot: string
  notesFile: string | undefined
  ownTemp: string | undefined
  recordHostRoot: string | undefined
  tools: ToolFolders | undefined
}

/**
 * A chat's rules, with the app's own data closed and what the chat needs of it opened again. The chats' records are read-only: whoever
 * could write there could answer the person's permission cards, and so grant themselves anything. For the same reason, grants and settings
 * open nothing inside this data except work folders.
 */
export function layoutRules(given: RuleSet | undefined, { chatHostRoot, notesFile, ownTemp, recordHostRoot, tools }: OfChat): RuleSet {
  const { chatsDir, otherWorkspaces = [], runtimeDir } = getWorkspaceConfig()
  const { homeDataDir, userDataDir, workDir, workspaceDataDir } = appDataFolders()
  const runtime = runtimeLayout(runtimeDir)
  // The app does what the records of another workspace say as soon as the person opens that one.
  const workspaces = [workspaceDataDir, ...otherWorkspaces.map((folder) => workspaceLayout(folder).dataDir)]
  const closed = [userDataDir, homeDataDir, ...workspaces]
  const set: RuleSet = given ?? { home: os.homedir(), rules: [], dangerouslyAllowEveryFolder: false }
  const isOwnData = (folder: string) => closed.some((data) => isAtOrIn(data, folder)) && !isAtOrIn(workDir, folder)
  const opensOwnData = ({ level, path: folder, source }: Rule) =>
    level !== 'never' &&
    (source === 'grant' || source === 'folder') &&
    (isOwnData(folder) || isOwnData(canonicalizeThroughMissing(folder) ?? folder))
  // Developers give agents paths of screenshots of the app.
  const captures = capturesFolderIn(userDataDir)
  const namedCaptures = set.rules.flatMap(({ file, path: place }) => (file && path.dirname(place) === captures ? place : []))
  const rule = (level: Level, folder: string, more?: Partial<Rule>): Rule => ({ level, path: folder, source: 'system', ...more })
  const rules = [
    ...set.rules.filter((each) => !opensOwnData(each)),
    // Temporary folders count as granted, so that the person can still close them.
    ...(ownTemp === undefined ? chosenTempFolders().folders : []).map((folder) => rule('allow', folder, { source: 'grant' })),
    rule('never', userDataDir, { appData: true }),
    ...workspaces.map((folder) => rule('never', folder, { appData: true, workspaceData: true })),
    rule('never', homeDataDir, { appData: true }),
    ...placesOutsideHome().map((folder) => rule('never', folder, { appData: true })),
    rule('readOnly', workDir),
    ...namedCaptures.map((file) => rule('readOnly', file, { file: true })),
    rule('allow', chatHostRoot),
    // What Undo puts back shares its data with the copies there, if it is large.
    ...VERSIONS_FOLDERS.map((name) => rule('readOnly', path.join(chatHostRoot, name))),
    ...(ownTemp === undefined ? [] : [rule('allow', ownTemp)]),
    ...(recordHostRoot ? [rule('readOnly', chatsDir), rule('readOnly', recordHostRoot), ...notesRule(notesFile)] : []),
    rule('allow', projectsDir(), { source: 'grant' }),
    ...skillSourceRoots().map(({ dir, readOnly }) => rule(readOnly ? 'readOnly' : 'allow', dir)),
    ...[
      runtime.bin,
      runtime.uv,
      runtime.python,
      runtime.pythonBase,
      runtime.environments,
      runtime.preload,
      runtime.office,
      runtime.installCaches,
    ].map((folder) => rule('readOnly', folder)),
    ...Object.values(tools ?? {}).map((folder) => rule('allow', folder)),
  ]
  // Folders that only the chat fills contain no repositories of the person.
  const own = [chatHostRoot, ownTemp, ...Object.values(tools ?? {}), ...chosenTempFolders().folders]
  const changeable = rules.flatMap(({ file, level, path: folder }) => (level === 'allow' && !file && !own.includes(folder) ? folder : []))
  const kept = new Set(withDisksIn(changeable).flatMap((folder) => keptElsewhereFor(folder) ?? []))
  return {
    ...set,
    // Others can create links there too, so rules aren't opened through those links.
    ...(ownTemp !== undefined && { changeable: [...(set.changeable ?? []), ...TEMP_NAMES] }),
    rules: [
      ...rules,
      ...appRules(set.rules),
      ...Array.from(kept, (folder) => rule('never', folder, { appData: true, workspaceData: true })),
      ...gitControlFilesIn(changeable).map(({ isWatched, place }) =>
        rule('readOnly', place, { keeps: 'repository', ...(isWatched && { isWatched }) }),
      ),
    ],
  }
}

/** The real paths of folders, and of the disks that are mounted in them. */
function withDisksIn(folders: readonly string[]): string[] {
  const disks = mounts().flatMap(({ at }) => (isOnSilentDisk(at) ? [] : at))
  const real = folders.flatMap((folder) => canonicalizeThroughMissing(folder) ?? [])
  return [...real, ...disks.filter((disk) => real.some((folder) => isBelow(folder, disk)))]
}

/**
 * Protects the files that the app runs from. Whoever changes them runs code as the person at the app's next start. People also work on
 * clones of the app, so a clone can be asked for and granted, but only as exactly that folder. Access to a folder around it or inside it
 * doesn't allow changes.
 */
function appRules(given: readonly Rule[]): Rule[] {
  const real = (place: string) => canonicalizeThroughMissing(place) ?? place
  const opened = given.flatMap(({ level, path: folder, source }) => (level === 'allow' && source !== 'place' ? real(folder) : []))
  const places = (getWorkspaceConfig().appPlaces ?? []).map(real)
  const clones = places.filter((place) => existsSync(path.join(place, '.git')))
  const givenClones = clones.filter((clone) => opened.includes(clone))
  return places.flatMap((place) => {
    if (givenClones.some((clone) => isAtOrIn(clone, place))) return []
    const level = clones.includes(place) ? 'ask' : 'readOnly'
    const inside = opened.filter((folder) => folder !== place && isAtOrIn(place, folder))
    return [place, ...inside].map((each): Rule => ({ level, path: each, source: 'system', keeps: 'app' }))
  })
}

/** The agent's own notes: the only file among a chat's records that it may write, once the app has created it. */
function notesRule(file: string | undefined): Rule[] {
  const isThere = file !== undefined && lstatSync(file, { throwIfNoEntry: false })?.isFile()
  return isThere ? [{ level: 'allow', path: file, source: 'system', file: true }] : []
}

/**
 * The closed folders of the app's own data, and the open ones inside them. For walks that nothing else restricts. The innermost of these
 * folders around a path decides.
 */
export function appDataBounds({ rules: { rules } }: Layout): { closed: string[]; open: string[] } {
  const whereItIs = (chosen: Rule[]) => [...new Set(chosen.flatMap((rule) => canonicalizeThroughMissing(rule.path) ?? []))]
  const closed = whereItIs(rules.filter((rule) => rule.appData))
  const open = whereItIs(
    rules.filter(
      ({ appData, dotEntries, keeps, level }) => !appData && !dotEntries && !keeps && (level === 'allow' || level === 'readOnly'),
    ),
  )
  return {
    closed,
    open: open.filter((folder) => closed.some((data) => path.resolve(data) !== path.resolve(folder) && isAtOrIn(data, folder))),
  }
}
