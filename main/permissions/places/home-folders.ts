import os from 'node:os'
import path from 'node:path'

/** The person's home folder, and that in the system's user record if the environment names another one. */
export function homeFolders(home: string = os.homedir()): string[] {
  const account = accountHome()
  return account && path.resolve(account) !== path.resolve(home) ? [home, account] : [home]
}

function accountHome(): string | undefined {
  try {
    return os.userInfo().homedir || undefined
  } catch {
    // The system has no record of this user.
    return undefined
  }
}
