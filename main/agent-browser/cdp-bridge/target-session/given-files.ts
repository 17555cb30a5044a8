import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { atPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { mkdir, mkdtemp, open, rm, utimesSync } from '../../../base/files/own-data.ts'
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
  const meant = linkTargetMapper(layout)
  const file = meant?.(named) ?? named
  const judge = (real: string) => {
    const refused = unsandboxedOperandRefusal(layout, shellPath(real), 'read')
    if (refused !== undefined) throw new CdpRefusal(refused)
  }
  // A link to `/tmp` leads to the chat's own folder, as for the agent.
  await using source = await atPlace(file, { follow: true, judge, meant }, openFileAt).catch((error: unknown) => {
    if (error instanceof CdpRefusal) throw error
    judge(file)
    if (codeOf(error) !== 'EISDIR') throw new CdpRefusal(`${shellPath(named)} can't be read.`)
    throw new CdpRefusal(`${shellPath(named)} is not a file. Name the files that the page is to get.`)
  })
  const folder = folderOf(targetId)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const copy = path.join(await mkdtemp(`${folder}/`), path.basename(file))
  await pipeline(source.handle.createReadStream({ autoClose: false }), (await open(copy, 'wx', 0o600)).createWriteStream())
  utimesSync(copy, source.stats.atime, source.stats.mtime)
  return copy
}

/** Called when the page has gone and nobody can read the copies any more. */
export const removeGivenFiles = (targetId: string): Promise<void> => rm(folderOf(targetId), { recursive: true, force: true })
