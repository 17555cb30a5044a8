/*
 * Gathers where a chat's files are and words that as one of two plain texts. `chatPlaces` comes
 * first: it combines the workspace config with the caller's reads into a `ChatPlaces`.
 * `chatForAgentText` and `chatDeveloperDetailsText` then format that value without reading
 * anything more. Facts that couldn't be found are absent from it, and the texts leave out their
 * lines.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { oneLine } from '@tesselwick/shared/one-line.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { chatDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { dataHome, MEMORY_FOLDER_NAME, PROJECT_FILE_NAME, SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import path from 'node:path'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import type { SessionOfChat } from './transcript-reads.ts'

// Texts about a chat for the person to copy, so that another agent can continue it or a developer's agent can look into it.

/** Where a chat's files are. */
type ChatPlaces = {
  id: ChatId
  title: string
  recordsFolder: string
  /** May not exist. */
  workFolder: string
  /** The workspace's folder, if it is the person's own folder for the app. */
  tesselwickFolder?: string
  /**
   * `folder` is set under the same condition as `tesselwickFolder`, so a project can have a name
   * without a folder.
   */
  project?: { name: string; folder?: string }
}

export type ChatPlaceReads = {
  chatTitle(id: ChatId): string | undefined | Promise<string | undefined>
  /** Returns the chat's own session, not one of its tasks'. */
  sessionOfChat(id: ChatId): SessionId | undefined
  /**
   * A failed result costs the text its project, but a rejected promise makes `chatPlaces` reject.
   */
  session(of: SessionOfChat): Promise<Result<{ project?: string }>>
  listProjects(): Promise<readonly { id: string; name: string }[]>
}

export async function chatPlaces(id: ChatId, reads: ChatPlaceReads): Promise<ChatPlaces> {
  const { rootDir } = getWorkspaceConfig()
  // The root folder may be the app's folder itself or lie inside it. A sibling such as "Tesselwick
  // old" doesn't count.
  const isInAppFolder = isAtOrIn(path.join(dataHome(), APP_NAME), rootDir)
  // Neither read needs the other, so they run together. `Promise.all` also accepts a title that is
  // returned directly.
  const [title, name] = await Promise.all([reads.chatTitle(id), projectName(id, reads)])
  // The title is put on one line because the texts are built line by line, and a break in it would
  // look like a new entry. Spreading `false` adds no key, so optional places are absent. The
  // project's folder is derived from its name, not its id: "Moon" gives `Projects/Moon` under the
  // root.
  return {
    id,
    title: oneLine(title ?? '') || 'Untitled',
    recordsFolder: chatDir(id),
    workFolder: workDir(id),
    ...(isInAppFolder && { tesselwickFolder: rootDir }),
    ...(name !== undefined && { project: { name, ...(isInAppFolder && { folder: path.join(rootDir, 'Projects', name) }) } }),
  }
}

/** Returns the name of the chat's project, if that still exists. */
async function projectName(id: ChatId, reads: Omit<ChatPlaceReads, 'chatTitle'>): Promise<string | undefined> {
  // Every step may come up empty: no session, an unreadable one, one without a project, or a
  // project that is no longer listed. All of these give undefined. The projects are listed only
  // once a project id is known, so 'p1' is looked up and becomes "Moon".
  const sessionId = reads.sessionOfChat(id)
  const session = sessionId && (await reads.session({ chatId: id, sessionId }))
  const project = session?.ok ? session.value.project : undefined
  return project === undefined ? undefined : (await reads.listProjects()).find((listed) => listed.id === project)?.name
}

/**
 * Gives six blocks for a chat with a project in the app's folder, and four when the root folder is
 * elsewhere. Breaks within a block are single, so a blank line marks the next block.
 */
export function chatForAgentText({ project, recordsFolder, tesselwickFolder, title, workFolder }: ChatPlaces): string {
  const blocks = [
    `This is a chat from ${APP_NAME}, a desktop app where a person works with an AI agent on their own computer. They copied it so you can pick up from what it did.`,
    project ? `Chat: ${title}\nProject: ${project.name}` : `Chat: ${title}`,
    `Its records: ${recordsFolder}\n  The whole conversation, as one JSON Lines log per thread per computer, and what the person sent it in attachments/. Read the logs first, and don't change anything there.`,
    project?.folder &&
      `Its project's folder: ${project.folder}\n  ${PROJECT_FILE_NAME} there has the standing instructions this chat followed. A chat filed under a project saves its lasting files here.`,
    `Its work folder: ${workFolder}\n  Scratch space on this computer: downloads, drafts and in-between files the chat didn't keep. It may not exist if the chat left nothing there.`,
    tesselwickFolder &&
      `The person's ${APP_NAME} folder is ${tesselwickFolder}. Files/ there has what ${APP_NAME} made for them, a folder per piece of work. ${MEMORY_FOLDER_NAME}/ there has one Markdown file per thing ${APP_NAME} remembers about them, and ${SKILLS_FOLDER_NAME}/ has the skills its agent uses. Leave the rest of .tesselwick/ alone, since it has the app's own records.`,
  ]
  // Absent places are undefined here and must go before joining, or they would leave extra blank
  // lines.
  return blocks.filter(Boolean).join('\n\n')
}

type DeveloperExtras = {
  /** The id of the chat's own session. */
  mainThread?: string
  /** The version of the running app, and the one with which the chat was started. */
  app: string
  startedWith?: string
  computer: string
}

/**
 * Puts one fact on a line; an indented line explains the one above it. `startedWith` is shown
 * whenever it is given, without comparing it to `app`.
 */
export function chatDeveloperDetailsText(
  { id, project, recordsFolder, title, workFolder }: ChatPlaces,
  { app, computer, mainThread, startedWith }: DeveloperExtras,
): string {
  return [
    `Chat: ${title}`,
    `Chat ID: ${id}`,
    `Work folder: ${workFolder}`,
    `Records folder: ${recordsFolder}`,
    '  One log per thread per computer, settings, and attachments.',
    ...(project ? [`Project: ${project.name}`] : []),
    ...(mainThread ? [`Main thread: ${mainThread}`, "  The chat's own conversation. Each task is a thread of its own beside it."] : []),
    `App: ${app}${startedWith ? `, chat started on ${startedWith}` : ''}`,
    `Computer: ${computer}`,
  ].join('\n')
}
