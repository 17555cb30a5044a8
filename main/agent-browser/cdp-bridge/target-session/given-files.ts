import { createWriteStream } from 'node:fs'
import { mkdir, mkdtemp, open, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { READ_FLAGS, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Layout } from '../../../shell/contracts.ts'
import { meantIn } from '../../../shell/paths/layout.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { agentBrowserSocketDir } from '../../program/places.ts'
import { CdpRefusal } from '../cdp-messages.ts'

/** The daemons' folder is closed to agents, and goes with the app. */
const folderOf = (targetId: string) => path.join(agentBrowserSocketDir(), 'given-files', targetId)

/**
 * Gives a page a copy of an agent's file. A page reads its files whenever it likes, as the person: by the file's own path, the agent could
 * have it read any other file, to which it leads the path once it has been looked at.
 */
export async function giveFile(targetId: string, named: string, layout: Layout): Promise<string> {
  const file = meantIn(layout)?.(named) ?? named
  const source = await open(file, READ_FLAGS).catch(() => undefined)
  if (!source) throw new CdpRefusal(`${shellPath(named)} can't be read.`)
  try {
    // What is open now stays what it is.
    const refused = unsandboxedOperandRefusal(layout, shellPath(whereIsOpen(source.fd, file)), 'read')
    if (refused !== undefined) throw new CdpRefusal(refused)
    const info = await source.stat()
    if (!info.isFile()) throw new CdpRefusal(`${shellPath(named)} is not a file. Name the files that the page is to get.`)
    const folder = folderOf(targetId)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const copy = path.join(await mkdtemp(`${folder}/`), path.basename(file))
    await pipeline(source.createReadStream({ autoClose: false }), createWriteStream(copy, { mode: 0o600 }))
    await utimes(copy, info.atime, info.mtime)
    return copy
  } finally {
    await source.close()
  }
}

/** The page has gone, and with it whoever could read them. */
export const removeGivenFiles = (targetId: string): Promise<void> => rm(folderOf(targetId), { recursive: true, force: true })
