import os from 'node:os'
import type { Level, PermissionSettings, PlaceId } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { PLACE_DEFAULTS, placePaths } from './places/places.ts'
import { placeLevel } from './rules/folder-rules.ts'

type PermissionSettingsView<SandboxOff = string> = Pick<PermissionSettings, 'apps' | 'folders' | 'dangerouslyAllowEveryFolder'> & {
  /** Folders that are open to the agent whatever the settings say. */
  alwaysOpen: { caches: string[]; chats: string; programs: string[]; workFolders: string }
  /** Why programs run without a sandbox on this computer. */
  sandboxOff?: SandboxOff
  /** The command that lets the sandbox start, if a setting of the system forbids it. */
  sandboxOpenedBy?: string | undefined
  /** What was granted to single chats, newest first. */
  given: { chatId: string; isFile: boolean; path: string }[]
  home: string
  places: { id: PlaceId; level: Level; paths: string[] }[]
  /** The person has never chosen anything, or has reset everything. */
  untouched: boolean
}

/** What the screen of the permission settings shows. */
export function view<SandboxOff = string>(settings: PermissionSettings, sandboxOff?: SandboxOff): PermissionSettingsView<SandboxOff> {
  const { apps, chats, dangerouslyAllowEveryFolder, folders, projects } = settings
  const places = placePaths()
  const holdsNothing = [apps, folders, Object.keys(chats), Object.keys(projects)].every(({ length }) => length === 0)
  const isAtDefaults = Object.entries(settings.places).every(([id, level]) => level === PLACE_DEFAULTS[id as PlaceId])
  return {
    alwaysOpen: {
      caches: places.find(({ id }) => id === 'appFiles')?.readUnlessClosed ?? [],
      chats: getWorkspaceConfig().chatsDir,
      programs: process.platform === 'win32' ? programFolders() : [],
      workFolders: homeDataLayout().workDir,
    },
    apps,
    folders: folders.filter(({ isPassing }) => !isPassing),
    given: givenToChats(chats),
    ...(sandboxOff !== undefined && { sandboxOff }),
    home: os.homedir(),
    places: places.map(({ id, paths }) => ({ id, level: placeLevel(id, settings), paths })),
    dangerouslyAllowEveryFolder,
    untouched: holdsNothing && !dangerouslyAllowEveryFolder && isAtDefaults,
  }
}

/** The folders and single files granted through a card. Attachments of messages are left out. */
const givenToChats = (chats: PermissionSettings['chats']) =>
  Object.entries(chats)
    .flatMap(([chatId, { grants }]) =>
      grants.flatMap(({ grantedAt, kind, path, source }) =>
        kind === 'file' && source !== 'card' ? [] : [{ at: grantedAt, chatId, isFile: kind === 'file', path }],
      ),
    )
    .toSorted((one, other) => other.at.getTime() - one.at.getTime())
    .map(({ at: _at, ...given }) => given)

const programFolders = () => ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramData'].flatMap((name) => process.env[name] ?? [])
