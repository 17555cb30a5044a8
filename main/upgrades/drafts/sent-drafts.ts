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
import { clearDraftFolder, deleteDraftFile } from '../../draft-files/throw-away.ts'
import { isDirectorySync } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { emptyReport, whyLeft, type UpgradeReport } from '../report.ts'

/**
 * Removes every draft whose message is already in its chat because the app ended before it could do so. Other drafts stay. Those that are
 * marked as being sent become ordinary drafts again once the workspace has started.
 */
export async function finishSentDrafts({ rootDir, trash }: Pick<UpgradeFacts, 'rootDir' | 'trash'>): Promise<UpgradeReport> {
  const report = emptyReport()
  const { chatsDir } = workspaceLayout(rootDir)
  for (const { dir, file } of draftFilesIn(rootDir)) {
    const draft = readDraftFile(file)
    const named = draft?.sending ?? draft?.chat
    if (!draft || named === undefined) continue
    const chat = ChatIdSchema.safeParse(named)
    // If the records can't be read, the draft stays, so that no words are lost.
    const isSent = chat.success && (await isSentInto(path.join(chatsDir, chat.data), draft).catch(() => false))
    if (!isSent) continue
    const onLeft = (where: string, error: unknown) => void report.left.push({ where, reason: whyLeft(error) })
    try {
      const items = deleteDraftFile({ dir, draft, file, root: rootDir })
      await clearDraftFolder({ dir, items, moveToTrash: trash, onLeft })
      report.done.push(`finished sending ${draft.id}, whose message was already written`)
    } catch (error) {
      onLeft(file, error)
    }
  }
  return report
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
