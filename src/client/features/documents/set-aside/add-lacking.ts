import { nameOf } from '../../../../shared/host-path.ts'
import { withLackingLines } from '../../../../shared/text-merge/add-lacking-lines.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import { flushOpenFile, takeInFileWrites } from '../../../common/files/live/open-editors.ts'
import { textFiles } from '../../../common/files/live/text-files.ts'

/** In other formats, a line can't stand anywhere. */
export const isProse = (hostPath: string): boolean => ['markdown', 'text'].includes(getFileType({ filename: nameOf(hostPath) }))

/** Adds the lines to an open text that only another version of it has. */
export async function addLacking(hostPath: string, other: string): Promise<void> {
  await flushOpenFile(hostPath)
  const now = await textFiles.read(hostPath)
  const written = await textFiles.write({ baseVersion: now.version, content: withLackingLines(now.content, other), path: hostPath })
  // Somebody has just changed the file.
  if (!written.ok) return addLacking(hostPath, other)
  await takeInFileWrites(hostPath)
}
