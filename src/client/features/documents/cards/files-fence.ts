import { isAddressableChatFilePath, parseFilesBlock } from '@tesselwick/shared/reply-fences/files-block.ts'
import { isMediaFile } from '../../../common/file-visuals/file-kinds.ts'

/** Whether a line of a files fence is a path that can be shown, and not a bare word. */
export const isDrawablePath = (path: string): boolean =>
  isAddressableChatFilePath(path) && (path.includes('/') || /\.[a-z\d]{1,8}$/i.test(path))

/**
 * The paths that a fence names. While the reply is streaming, its last line may still be incomplete. If that line looks like a picture,
 * `pendingFilePath` names it.
 */
export function filesIn(content: string, isStreaming: boolean): { paths: string[]; pendingFilePath?: string } {
  const drawable = (text: string) => [...new Set(parseFilesBlock(text).filter(isDrawablePath))]
  if (!isStreaming) return { paths: drawable(content) }
  const settled = content.lastIndexOf('\n') + 1
  const paths = drawable(content.slice(0, settled))
  const [pendingFilePath] = drawable(content.slice(settled)).filter((path) => isMediaFile(path) && !paths.includes(path))
  return pendingFilePath === undefined ? { paths } : { paths, pendingFilePath }
}
