import { lstat, readdir, rename } from 'node:fs/promises'
import path from 'node:path'

const UNREADABLE = '\uFFFD'

/**
 * Names from old archives may not be valid text. Such a thing can't be reached by the name that the person sees, so it gets exactly that
 * name, with a mark for each unreadable letter. Does nothing for any other thing.
 */
export async function settleName(at: string): Promise<void> {
  const [folder, name] = [path.dirname(at), path.basename(at)]
  if (process.platform !== 'linux' || !name.includes(UNREADABLE) || (await lstat(at).catch(() => undefined))) return
  const stored = (await readdir(folder, 'buffer')).find((each) => each.toString() === name)
  if (stored) await rename(Buffer.concat([Buffer.from(`${folder}/`), stored]), at)
}
