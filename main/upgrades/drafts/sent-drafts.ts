import { lstatSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { keptByNameOnly } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { foldChatInFolder, recordFilesIn } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { readDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn } from '../../draft-files/draft-folders.ts'
import { throwDraftAway } from '../../draft-files/throw-away.ts'
import { isDirectorySync } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import type { UpgradeReport } from '../report.ts'

type FinishedSends = Pick<UpgradeReport, 'left'> & {
  /** The drafts that are gone, by their ids. */
  finished: string[]
  /** What lay with them, and the Trash would not take. */
  untrashed: { path: string; reason: string }[]
}

/**
 * Takes away every draft whose message its chat holds already: the app ended between the two. Any other stays as it is. One that says it
 * is on its way becomes a draft again once the workspace has started.
 */
export async function finishSentDrafts({ rootDir, trash }: Pick<UpgradeFacts, 'rootDir' | 'trash'>): Promise<FinishedSends> {
  const sends: FinishedSends = { finished: [], left: [], untrashed: [] }
  const { chatsDir } = workspaceLayout(rootDir)
  for (const { dir, file } of draftFilesIn(rootDir)) {
    const draft = readDraftFile(file)
    const named = draft?.sending ?? draft?.chat
    if (!draft || named === undefined) continue
    const leave = (reason: string) => void sends.left.push({ where: draft.id, reason })
    const chat = ChatIdSchema.safeParse(named)
    if (!chat.success) {
      leave(`${named} is no chat's id`)
      continue
    }
    const isSent = await isSentInto(path.join(chatsDir, chat.data), draft).catch((error: unknown) => {
      leave(`its chat's records could not be read (${String(error)})`)
    })
    if (isSent === false) leave(`${chat.data} holds no message from it`)
    if (!isSent) continue
    const onLeft = (place: string, error: unknown) => void sends.untrashed.push({ path: place, reason: String(error) })
    try {
      await throwDraftAway({ dir, draft, file, moveToTrash: trash, onLeft, root: rootDir })
      sends.finished.push(draft.id)
    } catch (error) {
      leave(String(error))
    }
  }
  return sends
}

/** Whether a chat holds the message that was made from a draft. Hardly any chat does: only one that names it is read through. */
async function isSentInto(folder: string, { id, sending, updated }: DraftFile): Promise<boolean> {
  if (!isDirectorySync(folder)) return false
  const files = (await recordFilesIn(folder)).map((name) => path.join(folder, name))
  // To bring it down would hold the launch up, and without a network for good.
  if (files.some((file) => keptByNameOnly(lstatSync(file)))) throw new Error('they are not on this computer now')
  const written = JSON.stringify(id)
  for (const file of files) {
    if (!(await readFile(file)).includes(written)) continue
    const sentAt = (await draftsSentInto(folder)).get(id)
    // What came back after a failure, and was written on since, is another message.
    return sentAt !== undefined && (sending !== undefined || updated <= sentAt)
  }
  return false
}

/** The drafts from which a chat's messages were made, by their ids, and when each was sent. */
async function draftsSentInto(folder: string): Promise<Map<string, Date>> {
  const { sessions } = await foldChatInFolder(folder)
  const sent = sessions.flatMap(({ messages }) => messages.map(({ metadata }) => metadata))
  return new Map(sent.flatMap(({ createdAt, fromDraft }) => (fromDraft === undefined ? [] : [[fromDraft, createdAt]])))
}
