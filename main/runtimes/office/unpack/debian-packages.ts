import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { temporaryFolderName, tryToRemoveFolder } from '../../build-once.ts'
import { runTool, systemRun } from '../../releases/system-tool.ts'

/** Unpacks the files of a tarball of Debian packages. Doesn't run their scripts or register anything with the system. */
export async function unpackDebTarball(tarball: string, destination: string, run = systemRun): Promise<void> {
  // In a temporary folder, agents could replace the packages.
  const scratch = temporaryFolderName(destination, 'building')
  try {
    await mkdir(scratch, { recursive: true })
    await runTool(run, 'tar', ['-xzf', tarball, '-C', scratch])
    const packages = (await readdir(scratch, { recursive: true })).filter((name) => name.endsWith('.deb'))
    if (packages.length === 0) throw new Error('the archive has no .deb packages in it')
    await mkdir(destination, { recursive: true })
    for (const name of packages) await unpackDeb(path.join(scratch, name), destination, scratch, run)
  } finally {
    await tryToRemoveFolder(scratch)
  }
}

async function unpackDeb(file: string, destination: string, scratch: string, run = systemRun): Promise<void> {
  const bytes = await readFile(file)
  const data = arMembers(bytes).find(({ name }) => name.startsWith('data.tar'))
  if (!data) throw new Error(`${path.basename(file)} has no data.tar`)
  const archive = path.join(scratch, `${path.basename(file)}-${path.basename(data.name)}`)
  await writeFile(archive, bytes.subarray(data.offset, data.offset + data.size))
  await runTool(run, 'tar', ['-xf', archive, '-C', destination])
  await rm(archive, { force: true })
}

type ArMember = { name: string; offset: number; size: number }

const AR_START = '!<arch>\n'
const AR_HEADER_BYTES = 60

/** The members of an ar archive, in order. */
export function arMembers(bytes: Buffer): ArMember[] {
  if (bytes.toString('latin1', 0, AR_START.length) !== AR_START) throw new Error('not an ar archive')
  const members: ArMember[] = []
  for (let header = AR_START.length; header + AR_HEADER_BYTES <= bytes.length;) {
    const field = (from: number, to: number) => bytes.toString('latin1', header + from, header + to).trim()
    const size = Number(field(48, 58))
    // A negative size would make this read the same header for ever.
    if (!Number.isSafeInteger(size) || size < 0) throw new Error('damaged ar header')
    const offset = header + AR_HEADER_BYTES
    members.push({ name: field(0, 16).replace(/\/$/, ''), offset, size })
    header = offset + size + (size % 2)
  }
  return members
}
