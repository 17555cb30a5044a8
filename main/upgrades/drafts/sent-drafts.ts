import { lstatSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { keptByNameOnly } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { foldChatInFolder, recordFilesIn } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { readDraftFile, type DraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn } from '../../draft-files/draft-folders.ts'
import { isSentAs, sentWordsOf } from '../../draft-files/sent-words.ts'
import { throwDraftAway } from '../../draft-files/throw-away.ts'
import { isDirectorySync } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import type { UpgradeReport } from '../report.ts'

type FinishedSends = Pick<UpgradeReport, 'left'> & {
  /** The ids of the removed drafts. */
  finished: string[]
  /** The drafts' files that couldn't be moved to the trash. */
  untrashed: { path: string; reason: string }[]
}

/**
 * Removes every draft whose message is already in its chat because the app ended before it could do so. Other drafts stay. Those that are
 * marked as being sent become ordinary drafts again once the workspace has started.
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

/**
 * Whether a chat contains the message that was made from a draft. The files are searched for its id first, because parsing them is only
 * worth it if they mention the draft.
 */
async function isSentInto(folder: string, draft: DraftFile): Promise<boolean> {
  if (!isDirectorySync(folder)) return false
  const files = (await recordFilesIn(folder)).map((name) => path.join(folder, name))
  // Downloading the files would delay the launch, or block it forever without a network.
  if (files.some((file) => keptByNameOnly(lstatSync(file)))) throw new Error('they are not on this computer now')
  const written = JSON.stringify(draft.id)
  for (const file of files) {
    if (!(await readFile(file)).includes(written)) continue
    const { sessions } = await foldChatInFolder(folder)
    const made = sessions.flatMap(({ messages }) => messages.filter(({ metadata }) => metadata.fromDraft === draft.id))
    return made.some((message) => isSentAs(draft, sentWordsOf(message)))
  }
  return false
}
