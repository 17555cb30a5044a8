import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

const TEXTS: Record<string, string> = {
  EACCES: 'permission denied',
  EBUSY: 'resource busy or locked',
  EEXIST: 'file already exists',
  EFBIG: 'file too large',
  EINVAL: 'invalid argument',
  EISDIR: 'illegal operation on a directory',
  ELOOP: 'too many symbolic links encountered',
  ENAMETOOLONG: 'name too long',
  ENOENT: 'no such file or directory',
  ENOSPC: 'no space left on device',
  ENOTDIR: 'not a directory',
  ENOTEMPTY: 'directory not empty',
  EPERM: 'operation not permitted',
  EROFS: 'read-only file system',
}

/** No system opens a longer path. Through open folders, longer ones could be created that nothing can remove. */
export const MAX_PATH_LENGTH = 4096

/** An error in the form that the interpreter's commands expect, with the path that the agent used. */
export function fileError(code: string, operation: string, shownPath: string): Error & { code: string } {
  return Object.assign(new Error(`${code}: ${TEXTS[code] ?? 'operation failed'}, ${operation} '${shownPath}'`), { code })
}

/** Replaces the host path in a disk error with the one that the agent used. */
export function withShownPath(error: unknown, operation: string, shownPath: string): unknown {
  const code = codeOf(error)
  return code === undefined ? error : fileError(code, operation, shownPath)
}
