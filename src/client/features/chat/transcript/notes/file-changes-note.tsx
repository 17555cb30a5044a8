/*
 * Shows the files that a reply wrote into the output folder as a grid, and passes the chat's id to
 * it through context.
 */
import { useMemo } from 'react'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isAddressableChatFilePath } from '@tesselwick/shared/reply-fences/files-block.ts'
import { FilePathsGrid } from '../../../documents/cards/index.ts'
import { MarkdownChatContext } from '../../../../common/markdown/contexts.ts'

type FileChanges = DataPart<'fileChanges'>

/** Replies of earlier builds handed over files by writing them into this folder. */
const OUTPUT = 'output/'

export const pathsHandedOver = ({ data }: FileChanges): string[] => {
  const written = data.files.filter(({ filePath, status }) => status !== 'deleted' && filePath.startsWith(OUTPUT))
  // A path listed twice is kept once, at its first position. Paths that can't be addressed as chat
  // files are dropped last.
  return [...new Set(written.map(({ filePath }) => filePath))].filter(isAddressableChatFilePath)
}

export function FileChangesNote({ chatId, part }: { chatId?: string; part: FileChanges }) {
  // Keeps the same array between renders until the part changes.
  const paths = useMemo(() => pathsHandedOver(part), [part])
  return (
    <MarkdownChatContext value={useMemo(() => ({ chatId }), [chatId])}>
      <FilePathsGrid paths={paths} />
    </MarkdownChatContext>
  )
}
