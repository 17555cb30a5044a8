import { randomUUID } from 'node:crypto'
import { type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { codeOf, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Layout, ShellCommandContext } from '../../shell/contracts.ts'
import { atPlace, openPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { mkdir, open } from '../../base/files/own-data.ts'
import { hostPathIn, linkTargetMapper } from '../../shell/paths/layout.ts'
import { pathRefusal, unsandboxedOperandRefusal } from '../../shell/paths/refusals.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { CapabilityFailure } from './capability.ts'

export type CallingShell = Pick<ShellCommandContext, 'cwd' | 'fs' | 'signal'>

/**
 * Copies a file for an app, which reads it later and outside every sandbox. The file is opened once, checked against the rules at its real
 * location, and copied to where no program of the agent can reach. So a file that is swapped in meanwhile is never read. `folder` belongs
 * to the copy, and the caller removes it.
 */
export async function readableFile(
  named: string,
  { folder, layout, shell }: { folder: string; layout: Layout | undefined; shell?: CallingShell | undefined },
): Promise<string> {
  if (!layout) throw new CapabilityFailure(`${named}: no folder rules here to hand a file over by.`)
  if (!shell && !path.isAbsolute(named)) throw new CapabilityFailure(`${named}: a script names a file by its full path.`)
  const wanted = shell ? shell.fs.resolvePath(shell.cwd, shellPath(named)) : shellPath(named)
  const refuse = (refusal: string | undefined) => {
    if (refusal !== undefined) throw new CapabilityFailure(`${named}: Permission denied\n${refusal}`)
  }
  refuse(unsandboxedOperandRefusal(layout, wanted, 'read'))

  const hostPath = hostPathIn(layout, wanted)
  const judge = (real: string) => refuse(pathRefusal(layout, shellPath(real), 'read'))
  try {
    return await atPlace(hostPath, { follow: true, judge, meant: linkTargetMapper(layout) }, async (place) => {
      const handle = await openPlace(place, READ_FLAGS)
      try {
        const stats = await handle.stat()
        if (stats.isDirectory()) throw new CapabilityFailure(`${named} is a folder; attach the files in it instead.`)
        if (!stats.isFile()) throw nothingAt(named)
        return await copyInto(folder, path.basename(hostPath), handle)
      } finally {
        await handle.close()
      }
    })
  } catch (error) {
    throw ['ENOENT', 'ENOTDIR', 'ELOOP'].includes(codeOf(error) ?? '') ? nothingAt(named) : error
  }
}

const nothingAt = (named: string) => new CapabilityFailure(`no file at ${named} to attach.`)

async function copyInto(folder: string, name: string, source: FileHandle): Promise<string> {
  // Each file gets its own folder, so that two files with one name can both keep it.
  const own = path.join(folder, randomUUID())
  await mkdir(own, { recursive: true, mode: 0o700 })
  const copy = path.join(own, name)
  await pipeline(source.createReadStream({ autoClose: false }), (await open(copy, 'wx', 0o600)).createWriteStream())
  return copy
}
