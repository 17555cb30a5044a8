import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { SANDBOX_MAX_BYTES } from './shell-fs.ts'

/** What the agent reads of a failure that the rules did not explain. */
export function errnoMessage(error: unknown, shown: string): string {
  const message = messageOf(error)
  switch (codeOf(error)) {
    case 'EACCES':
      return /symlink|resolves outside/i.test(message)
        ? `${shown}: Permission denied. It is reached through a symbolic link, which is not followed inside a folder; use the path the link leads to (\`readlink\` prints it).`
        : `${shown}: Permission denied.`
    case 'EFBIG':
      return `${shown} is too large to read whole: the limit is ${formatBytes(SANDBOX_MAX_BYTES)}. Search it with \`rg\`, or read the part you need with a script.`
    case 'EISDIR':
      return `Path is a directory, not a file: ${shown}`
    case 'ENOENT':
      return `${shown}: No such file or directory.`
    case 'ENOTDIR':
      return `${shown}: Not a directory. Part of the path is a file.`
    case 'EROFS':
      return `${shown} is on a read-only file system. Write in your work folder, or a folder the person names.`
    default:
      return `${shown}: ${message}`
  }
}
