import os from 'node:os'
import type { Level, PermissionSettings, PlaceId } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { PLACE_DEFAULTS, placePaths } from './places/places.ts'
import { placeLevel } from './rules/folder-rules.ts'

type PermissionSettingsView<SandboxOff = string> = Pick<PermissionSettings, 'apps' | 'folders' | 'dangerouslyAllowEveryFolder'> & {
  /** Open to the agent whatever the settings say. */
  alwaysOpen: { caches: string[]; chats: string; programs: string[]; workFolders: string }
  /** Why no sandbox holds programs on this computer. */
  sandboxOff?: SandboxOff
  home: string
  places: { id: PlaceId; level: Level; paths: string[] }[]
  /** Nothing was ever chosen, or everything was put back. */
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
    folders,
    ...(sandboxOff !== undefined && { sandboxOff }),
    home: os.homedir(),
    places: places.map(({ id, paths }) => ({ id, level: placeLevel(id, settings), paths })),
    dangerouslyAllowEveryFolder,
    untouched: holdsNothing && !dangerouslyAllowEveryFolder && isAtDefaults,
  }
}

const programFolders = () => ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramData'].flatMap((name) => process.env[name] ?? [])
