import { createWriteStream } from 'node:fs'
import { mkdir, mkdtemp, open, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { READ_FLAGS, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Layout } from '../../../shell/contracts.ts'
import { linkTargetMapper } from '../../../shell/paths/layout.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { agentBrowserSocketDir } from '../../program/places.ts'
import { CdpRefusal } from '../cdp-messages.ts'

/** The folder of the browser daemons: closed to agents, and removed when the app quits. */
const folderOf = (targetId: string) => path.join(agentBrowserSocketDir(), 'given-files', targetId)

/**
 * Copies an agent's file for a page and returns the copy's path. A page may read its files at any time, and does so as the person. Given
 * the file's own path, the agent could point that path at another file after the check.
 */
export async function giveFile(targetId: string, named: string, layout: Layout): Promise<string> {
  const file = linkTargetMapper(layout)?.(named) ?? named
  const source = await open(file, READ_FLAGS).catch(() => undefined)
  if (!source) throw new CdpRefusal(`${shellPath(named)} can't be read.`)
  try {
    // Check the file that is open: unlike the path, it can't be swapped any more.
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

/** Called when the page has gone and nobody can read the copies any more. */
export const removeGivenFiles = (targetId: string): Promise<void> => rm(folderOf(targetId), { recursive: true, force: true })
