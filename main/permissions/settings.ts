import { statSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import {
  type ChatPermissions,
  LevelSchema,
  noChatPermissions,
  type PermissionSettings,
  PermissionSettingsShape,
} from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { readJsonRecordSync, updateJsonRecord, type JsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { hearDisks } from '../base/disks/silent-disks.ts'
import { renameSync } from '../base/files/own-data.ts'
import { publisher } from '../base/publisher.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { notedThings } from './following/closed-things.ts'
import { placePaths } from './places/places.ts'
import { TAKEN_OVER_MARK } from './taken-over.ts'

// What the person allows the agent to use, on this computer only. The file never travels with the workspace, because the same path could be
// another folder there. No command of the agent can reach it.

export const permissionsFileIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.permissions)
/** The field with the folders of projects (`project-homes.ts`). */
export const PROJECT_HOMES = 'projectHomes'
/** So that the next launch notes the workspace's place again. */
export const NO_HOMES = { workspace: { at: '' }, projects: {} }
const currentFile = () => permissionsFileIn(getWorkspaceConfig().workspaceMachineDir)

/** The settings file exists but can't be read. Continuing without it would open everything that the person closed. */
export class UnreadablePermissionsError extends Error {
  override name = 'UnreadablePermissionsError'
  constructor(cause: unknown) {
    super(
      'The permission settings on this computer can’t be read, so nothing is open to the agent. Settings › Permissions can reset them.',
      { cause },
    )
  }
}

type PermissionsFile = { record: JsonRecord; settings: PermissionSettings }

/** The file as last read. A call of an agent asks for it dozens of times, and after a year it names thousands of chats. */
let known: (PermissionsFile & { stamp: string }) | undefined
/** Longer than a disk's clock stands still. A file that has only just changed could change again without showing it. */
const SETTLED_MS = 50

/**
 * The current settings, which nobody may change in place: usually the same object for as long as nothing changes. If the file is missing,
 * nothing was set. Throws `UnreadablePermissionsError`.
 */
export const readPermissionSettings = (): PermissionSettings => readPermissionsFile().settings

/** Like `readPermissionSettings`, with everything else that the file holds. */
export function readPermissionsFile(): PermissionsFile {
  const file = currentFile()
  const stats = statSync(file, { bigint: true, throwIfNoEntry: false })
  const stamp = [file, stats?.ino, stats?.size, stats?.ctimeNs].join()
  if (known?.stamp === stamp) return known
  const read = readJsonRecordSync(file)
  if (read.kind === 'unreadable') throw new UnreadablePermissionsError(read.cause)
  const record = read.kind === 'read' ? read.record : {}
  const now = { record, settings: permissionSettingsOf(record) }
  const isSettled = stats ? Date.now() - Number(stats.ctimeMs) > SETTLED_MS : read.kind === 'missing'
  if (isSettled) known = { ...now, stamp }
  return now
}

export function permissionSettingsOf(record: Record<string, unknown>): PermissionSettings {
  const parsed = PermissionSettingsShape.safeParse(record)
  if (!parsed.success) throw new UnreadablePermissionsError(parsed.error)
  return parsed.data
}

/** Whether a file holds the app's permission settings, of any version, and isn't a file of somebody else with the same name. */
export function holdsPermissions(file: string): boolean {
  const read = readJsonRecordSync(file)
  return read.kind === 'read' && TELLING.some((part) => part.safeParse(read.record).success)
}

/** A list or record in which at least one entry has this form. */
const someOf = (entry: z.ZodType) =>
  z.custom<object>(
    (value) => typeof value === 'object' && value !== null && Object.values(value).some((one) => entry.safeParse(one).success),
  )

/** Any one of these is enough, so that a damaged entry, or one of another version, doesn't hide that the file is the app's. */
const TELLING = [
  z.object({ dangerouslyAllowEveryFolder: z.boolean() }),
  z.object({ [TAKEN_OVER_MARK]: z.boolean() }),
  z.object({ folders: someOf(z.object({ level: LevelSchema, path: z.string() })) }),
  z.object({ apps: someOf(z.object({ level: LevelSchema, name: z.string() })) }),
  z.object({ places: someOf(LevelSchema) }),
  z.object({ chats: someOf(z.object({ grants: z.array(z.unknown()) })) }),
]

/** Changes the settings, one change after the other. Returns them as written. */
export async function updatePermissionSettings(change: (settings: PermissionSettings) => PermissionSettings): Promise<PermissionSettings> {
  // Many changes look at the folders that they concern.
  await hearDisks()
  let changedChats: string[] = []
  const written = await updateJsonRecord(currentFile(), (record) => {
    const settings = permissionSettingsOf(record)
    const changed = change(settings)
    if (changed === settings) return undefined
    changedChats = Object.keys({ ...settings.chats, ...changed.chats }).filter(
      (id) => !isDeepStrictEqual(chatPermissionsIn(settings, id), chatPermissionsIn(changed, id)),
    )
    const onceOpen = [...new Set([...(settings.onceOpen ?? []), ...noLongerOpen(settings, changed)])]
    return { ...recordOf({ ...changed, ...(onceOpen.length > 0 && { onceOpen }) }), ...notedThings(record, changed) }
  })
  changedChats.forEach(tellOfChat)
  return permissionSettingsOf(written)
}

function noLongerOpen(before: PermissionSettings, after: PermissionSettings): string[] {
  const still = new Set(openFolders(after))
  return openFolders(before).filter((folder) => !still.has(folder))
}

/** The folders that the person has opened to agents. */
const openFolders = ({ chats, folders, places, projects }: PermissionSettings): string[] => [
  ...Object.values(chats).flatMap(({ grants }) => grants.flatMap((given) => (given.kind === 'file' ? [] : given.path))),
  ...Object.values(projects).flatMap((project) => project.folders.map((folder) => folder.path)),
  ...folders.flatMap((rule) => (rule.level === 'allow' ? rule.path : [])),
  // Only then, because finding the places reads the disk.
  ...(Object.values(places).includes('allow') ? placePaths() : []).flatMap(({ id, paths }) =>
    id !== 'output' && places[id] === 'allow' ? paths : [],
  ),
]

/** A field has to be passed explicitly as undefined to be removed from the file. Chats without any permissions are left out. */
const recordOf = (settings: PermissionSettings) => ({
  ...settings,
  chats: Object.fromEntries(
    Object.entries(settings.chats).filter(([, { appGrants, denials, grants }]) => appGrants.length + denials.length + grants.length > 0),
  ),
  unreadable: settings.unreadable,
})

/** Resets everything to the state before the person chose anything. A damaged file is set aside. */
export async function resetPermissionSettings(): Promise<PermissionSettings> {
  const file = currentFile()
  const nothingSet = permissionSettingsOf({})
  try {
    await updatePermissionSettings(() => nothingSet)
  } catch (error) {
    if (readJsonRecordSync(file).kind !== 'unreadable' && !(error instanceof UnreadablePermissionsError)) throw error
    renameSync(file, `${file}.unreadable-${Date.now()}`)
    // Without the mark, the next launch would import old settings from the workspace. Without any homes, a project's id alone would count,
    // which agents can write.
    await updateJsonRecord(file, () => ({ [TAKEN_OVER_MARK]: true, [PROJECT_HOMES]: NO_HOMES }))
    await updatePermissionSettings(() => nothingSet)
  }
  return nothingSet
}

export const chatPermissionsIn = (settings: PermissionSettings, chatId: string): ChatPermissions =>
  Object.hasOwn(settings.chats, chatId) ? (settings.chats[chatId] ?? noChatPermissions()) : noChatPermissions()

/** Changes the permissions of one chat. */
export async function updateChatPermissions(chatId: string, change: (held: ChatPermissions) => ChatPermissions): Promise<ChatPermissions> {
  const changed = await updatePermissionSettings((settings) => ({
    ...settings,
    chats: { ...settings.chats, [chatId]: change(chatPermissionsIn(settings, chatId)) },
  }))
  return chatPermissionsIn(changed, chatId)
}

/** Removes what a deleted chat was granted and denied. */
export async function forgetChatPermissions(chatId: string): Promise<void> {
  if (Object.hasOwn(readPermissionSettings().chats, chatId)) await updateChatPermissions(chatId, noChatPermissions)
}

function tellOfChat(chatId: string) {
  const id = ChatIdSchema.safeParse(chatId)
  if (id.success) publisher.publish('record.changed', { id: id.data, kind: 'settings' })
}
