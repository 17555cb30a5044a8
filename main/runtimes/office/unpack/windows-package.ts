import { existsSync, statSync } from 'node:fs'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { programOutput, systemRun, UNPACK_TIMEOUT_MS } from '../../releases/system-tool.ts'

/** Unpacks a Windows Installer package into a folder, without installing anything. */
export async function unpackMsi(file: string, destination: string, run = systemRun): Promise<void> {
  await mkdir(destination, { recursive: true })
  const outcome = await run('msiexec', msiAdminInstallArgs(file, destination), {
    timeoutMs: UNPACK_TIMEOUT_MS,
    windowsVerbatimArguments: true,
  })
  const said = programOutput(outcome)
  if (outcome.code !== 0) throw new Error(`msiexec /a exited ${outcome.code}${said && `: ${said}`}`)
  await settleMsiImage(destination, path.basename(file))
}

/** The installer only accepts quotes around a property's value, not around the whole argument, where they would usually go. */
const msiAdminInstallArgs = (file: string, destination: string) => ['/a', `"${file}"`, '/qn', '/norestart', `TARGETDIR="${destination}"`]

const isFolder = (place: string) => statSync(place, { throwIfNoEntry: false })?.isDirectory() ?? false

/** Moves the files that a real installation would put into Windows' own folders to where LibreOffice finds them by itself. */
export async function settleMsiImage(image: string, packageName: string): Promise<void> {
  const at = (...names: string[]) => path.join(image, ...names)
  const ownFonts = at('share', 'fonts', 'truetype')
  if (isFolder(at('Fonts')) && isFolder(at('share')) && !isFolder(ownFonts)) {
    await mkdir(path.dirname(ownFonts), { recursive: true })
    await rename(at('Fonts'), ownFonts)
  }
  const machine = await peMachine(at('program', 'soffice.exe'))
  if (machine !== undefined && isFolder(at('System64')))
    for (const name of await readdir(at('System64'))) {
      const [library, wanted] = [at('System64', name), at('program', name)]
      if (!/\.dll$/i.test(name) || existsSync(wanted)) continue
      // The package for ARM also contains the libraries for the other processor.
      if ((await peMachine(library)) === machine) await rename(library, wanted)
    }
  await rm(at(packageName), { force: true })
}

const HEADER_BYTES = 4096

/** The processor type in the header of a Windows executable: 0x8664 for x64, 0xaa64 for arm64. */
export async function peMachine(file: string): Promise<number | undefined> {
  const handle = await open(file, 'r').catch(() => undefined)
  if (!handle) return undefined
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0)
    if (bytesRead < 64 || buffer.toString('latin1', 0, 2) !== 'MZ') return undefined
    const signature = buffer.readUInt32LE(60)
    if (signature + 6 > bytesRead || buffer.toString('latin1', signature, signature + 4) !== 'PE\0\0') return undefined
    return buffer.readUInt16LE(signature + 4)
  } finally {
    await handle.close()
  }
}
