/** Who keeps the app from a file: the account's permissions, or the system's own protection of folders. */
export function readRefusalOf(error: unknown, platform: NodeJS.Platform = process.platform): 'account' | 'system' | undefined {
  const code = (error as NodeJS.ErrnoException | null)?.code
  if (code === 'EACCES') return 'account'
  // On Windows, this is the error for an account that lacks the right.
  if (code === 'EPERM') return platform === 'win32' ? 'account' : 'system'
  return undefined
}
