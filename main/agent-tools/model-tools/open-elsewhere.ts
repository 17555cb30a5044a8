import { lstat } from 'node:fs/promises'
import path from 'node:path'

/** Returns whether an office program seems to have a file open: it keeps a lock file beside it. */
export async function isOpenElsewhere(file: string): Promise<boolean> {
  const name = path.basename(file)
  // Word replaces the first characters of a longer name.
  const locks = [`.~lock.${name}#`, `~$${name}`, `~$${name.slice(1)}`, `~$${name.slice(2)}`]
  const found = await Promise.all(locks.map((lock) => lstat(path.join(path.dirname(file), lock)).catch(() => undefined)))
  return found.some((stats) => stats?.isFile())
}

/** A sentence for the model about a file that another program has open. */
export const OPEN_ELSEWHERE =
  'The person seems to have this file open in another program: tell them to reload it there once it has changed, so that neither version is lost.'
