/*
 * Describes a workspace in one comparable shape from two sides. thingsOf derives from the made-up
 * person what an upgrade must keep, and shownThings reads what is really there through the app's
 * own code, from the folders that a launch returned. Both give a Things, so a test can compare the
 * two directly. For that, both sides must use the same keys, the same order inside lists and the
 * same rounding of times. A change to one side needs the same change on the other.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { MEMORY_FOLDER_NAME, SKILLS_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { sessionOf } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import { APP_PREFIX, StoredAppSchema } from '../../main/apps/records/app-record.ts'
import { appsStore } from '../../main/apps/records/apps-store.ts'
import { machinePreferencesIn, workspacePreferencesIn } from '../../main/base/preferences.ts'
import { permissionSettingsOf, permissionsFileIn } from '../../main/permissions/settings.ts'
import { draftFilesIn, draftFolderItems } from '../../main/draft-files/draft-folders.ts'
import { readDraftFile } from '../../main/draft-files/draft-file.ts'
import { listMemories } from '../../main/memories/memories.ts'
import { readProjectsNow } from '../../main/projects/projects/read-projects.ts'
import type { OldFile, OldPerson } from './person.ts'

export type Form = 'version-1' | 'beta' | 'picked'

/** What a person finds again after the upgrade: things of each kind by name. */
export type Things = {
  /**
   * Chats and drafts are keyed by id, projects, memories and skills by name, and apps by slug. Two
   * things with the same key would collapse into one.
   */
  chats: Record<string, object>
  projects: Record<string, object>
  drafts: Record<string, object>
  memories: Record<string, object>
  skills: Record<string, string>
  apps: Record<string, object>
  /** The folders that a project's chats may use on this computer, and those that a single chat may. */
  projectRights: Record<string, string[]>
  chatRights: Record<string, string[]>
  /** Files that chats made, by their content. */
  files: Record<string, true>
  settings: Record<string, unknown>
  keys: { session?: string }
}
/** Where a launch keeps everything. */
export type Kept = { deviceId: string; filesDir: string; machineDir: string; rootDir: string; userDataDir: string; workFoldersDir: string }

/**
 * Of two files with the same name the later one wins, so a chat's sent files need different names
 * to be compared in full.
 */
const byName = (files: readonly OldFile[]) => Object.fromEntries(files.map(({ bytes, name }) => [name, bytes]))
/**
 * Cuts the ISO text after the minutes, in UTC: 3 March 2025, 9:30:45 becomes 2025-03-03T09:30.
 * Differences in seconds or less therefore don't count, unless they cross into another minute.
 */
const minute = (moment: Date) => moment.toISOString().slice(0, 16)

/**
 * What must be there after the upgrade, according to the plan alone. `version-1` had no memories, skills or apps, and no files in drafts.
 */
export function thingsOf(person: OldPerson, form: Form): Things {
  const { apps, chats, drafts, memories, projects, sealedKeys, settings, skills } = person
  const hasMore = form !== 'version-1'
  // Turns a list into a record, with entry giving the key and the value for each element.
  const named = <Each, Thing>(all: readonly Each[], entry: (each: Each) => [string, Thing]) => Object.fromEntries(all.map(entry))
  // Work and output are joined, since the comparison asks only whether the content still exists
  // and not in which folder or under which name.
  const made = chats.flatMap(({ output, work }) => [...work, ...output])
  // The form decides what is expected. Chat 9 was granted /home/sam/Documents/9: the forms
  // version-1 and beta must keep that right, while picked must end with an empty list. The same
  // goes for the sealed keys, which are expected as undefined for picked.
  return {
    chats: named(chats, ({ archivedAt, createdAt, id, messages, project, starredAt, title, unreadAt }) => [
      id,
      {
        title,
        began: minute(createdAt),
        words: messages.map(({ words }) => words),
        sent: byName(messages.flatMap(({ sent }) => sent)),
        marks: [archivedAt, starredAt, unreadAt].map((mark) => mark && minute(mark)),
        project: project?.name,
      },
    ]),
    projects: named(projects, ({ emoji, instructions, name }) => [name, { emoji, instructions }]),
    drafts: named(drafts, ({ createdAt, id, pasted, project, words }) => [
      id,
      { began: minute(createdAt), words, pasted: hasMore ? byName(pasted) : {}, project: hasMore ? project?.name : undefined },
    ]),
    memories: hasMore ? named(memories, ({ chat, name, text, updatedAt }) => [name, { text, chat: chat.id, at: minute(updatedAt) }]) : {},
    skills: hasMore ? named(skills, ({ name, text }) => [name, text]) : {},
    apps: hasMore ? named(apps, ({ guide, name, slug, url }) => [slug, { guide, name, url }]) : {},
    // Nobody on this computer has opened the chosen folder before. It may come from somebody else, so it brings no rights.
    projectRights: named(projects, ({ folder, name }) => [name, form === 'version-1' ? [folder] : []]),
    chatRights: named(chats, ({ granted, id }) => [id, granted === undefined || form === 'picked' ? [] : [granted]]),
    files: named(made, ({ bytes }) => [bytes, true as const]),
    settings,
    keys: { session: form === 'picked' ? undefined : sealedKeys },
  }
}

/** What this build shows of a workspace, read with its own code. */
export async function shownThings({ deviceId, filesDir, machineDir, rootDir, userDataDir, workFoldersDir }: Kept): Promise<Things> {
  const { chatsDir, devicesDir } = workspaceLayout(rootDir)
  const projects = readProjectsNow(rootDir, deviceId as DeviceId)
  // Gives undefined both for a chat without a project and for an id that no project has, so a lost
  // project shows up as a difference in the chat.
  const nameOf = (id?: string) => projects.find((project) => project.id === id)?.name
  const drafts = draftFilesIn(rootDir).flatMap(({ dir, file }) => {
    const draft = readDraftFile(file)
    // A draft that can't be read is left out, so it appears as missing in the comparison and
    // doesn't stop the reading of the others.
    if (!draft) return []
    const pasted = draftFolderItems(dir, draft, rootDir).map((item) => ({
      name: path.basename(item.path),
      bytes: readFileSync(item.path, 'utf8'),
    }))
    return [
      [draft.id, { began: minute(draft.created), words: draft.words, pasted: byName(pasted), project: nameOf(draft.project) }] as const,
    ]
  })
  const permissions = readJsonRecordSync(permissionsFileIn(machineDir))
  // When the permissions record could not be read, an empty one takes its place, and the rights
  // below come out as empty lists.
  const rights = permissionSettingsOf(permissions.kind === 'read' ? permissions.record : {})
  const keyFile = path.join(machineDir, 'keys/session.enc')
  const store = await appsStore({ device: deviceId as DeviceId, devicesDir })
  const apps = Array.from(store.entries(APP_PREFIX)).map(([key, value]) => {
    const { guide, name, setup } = StoredAppSchema.parse(value)
    // The store's keys carry a prefix. Without it, the rest is compared with the slug that
    // thingsOf uses.
    return [key.slice(APP_PREFIX.length), { guide, name, url: setup.url }] as const
  })
  const skillsDir = path.join(rootDir, SKILLS_FOLDER_NAME)
  const memories = await listMemories(path.join(rootDir, MEMORY_FOLDER_NAME))
  return {
    chats: Object.fromEntries(
      await Promise.all(namesIn(chatsDir).map(async (id) => [id, await shownChat(path.join(chatsDir, id), nameOf)])),
    ),
    projects: Object.fromEntries(projects.map(({ emoji, instructions, name }) => [name, { emoji, instructions }])),
    drafts: Object.fromEntries(drafts),
    memories: Object.fromEntries(memories.map(({ at, chat, name, text }) => [name, { text, chat, at: minute(new Date(at)) }])),
    skills: Object.fromEntries(namesIn(skillsDir).map((name) => [name, readFileSync(path.join(skillsDir, name, 'SKILL.md'), 'utf8')])),
    apps: Object.fromEntries(apps),
    projectRights: Object.fromEntries(projects.map(({ id, name }) => [name, pathsIn(rights.projects[id]?.folders)])),
    chatRights: Object.fromEntries(namesIn(chatsDir).map((id) => [id, pathsIn(rights.chats[id]?.grants)])),
    files: Object.fromEntries([filesDir, workFoldersDir].flatMap(filesBelow).map((file) => [readFileSync(file, 'utf8'), true as const])),
    settings: { ...machinePreferencesIn(userDataDir).all(), ...workspacePreferencesIn(machineDir).all() },
    keys: { session: existsSync(keyFile) ? readFileSync(keyFile, 'utf8') : undefined },
  }
}

/**
 * A chat or project without an entry in the permissions passes undefined, which the default turns
 * into an empty list, as thingsOf expects where there are no rights.
 */
const pathsIn = (folders: readonly { path: string }[] = []) => folders.map((folder) => folder.path)

async function shownChat(folder: string, nameOf: (project?: string) => string | undefined): Promise<object> {
  // A chat's folder can hold several sessions. The first one without a parent stands for the chat,
  // and the messages of the others are not compared.
  const own = (await foldChatInFolder(folder)).sessions.find(({ parent }) => !parent)
  // An empty object keeps the chat's id in the result but differs from what is expected, so the
  // comparison names the chat.
  if (!own) return {}
  const { archivedAt, createdAt, project, starredAt, title, unreadAt } = sessionOf(own)
  // Pairs each part with its message's role, which would be lost in the flat list and is needed to
  // pick out the files that the user sent.
  const parts = own.messages.flatMap((message) => message.parts.map((part) => ({ part, role: message.role })))
  const sent = parts.flatMap(({ part, role }) => (role === 'user' && part.type === 'data-attachments' ? part.data.files : []))
  // A missing file gives a text with its path in place of the content, so the comparison shows
  // where the file was looked for.
  const bytesOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : `nothing at ${file}`)
  // Words hold one entry per text part, while thingsOf has one per message, so a message split
  // into two text parts would count as a difference. The marks keep their places even when
  // undefined: archived, starred, unread.
  return {
    title,
    began: minute(createdAt),
    words: parts.flatMap(({ part }) => (part.type === 'text' ? [part.text] : [])),
    sent: byName(sent.map(({ filename, filePath }) => ({ name: filename, bytes: bytesOf(path.join(folder, filePath)) }))),
    marks: [archivedAt, starredAt, unreadAt].map((mark) => mark && minute(mark)),
    project: nameOf(project),
  }
}

function namesIn(folder: string): string[] {
  if (!existsSync(folder)) return []
  // Plain files and folders whose name starts with a dot are passed over, so they are not taken
  // for a chat or a skill.
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() && !entry.name.startsWith('.') ? [entry.name] : [],
  )
}

export function filesBelow(folder: string): string[] {
  // readdirSync throws for a folder that doesn't exist, and a workspace in which no chat made
  // files may lack one.
  if (!existsSync(folder)) return []
  // With recursive, an entry's name is only its last part, so the full path has to come from
  // parentPath. Unlike namesIn, this includes hidden files.
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => path.join(parentPath, name))
}
