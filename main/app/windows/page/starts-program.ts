import { realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { currentOs, type OperatingSystem } from '../../../../src/shared/os-conventions.ts'

const PROGRAMS: Readonly<Record<OperatingSystem, string>> = {
  linux: 'desktop appimage run jar exe msi lnk',
  mac: 'app command tool terminal workflow action jar fileloc inetloc',
  windows:
    'exe com scr pif bat cmd msi msp ps1 vbs vbe js jse wsf wsh hta cpl jar lnk url reg inf py pyw pyz application appref-ms settingcontent-ms',
}

/** Linux programs, Windows shortcuts and Windows programs. Text that merely begins with "MZ" has no control characters. */
// eslint-disable-next-line no-control-regex
const PROGRAM_STARTS = /^(?:\x7fELF|L\0\0\0\x01\x14\x02\0|MZ[^]{0,61}[\0-\x08])/
/** Follows the name of the first file in a Java archive. */
const JAR_MARK = '\xfe\xca'
/** Enough for the longest name that a zip archive can begin with. */
const START_BYTES = 66_000

/** Whether opening a file would run it or follow a shortcut in it, instead of showing it. For a link, its target counts. */
export async function startsProgram(hostPath: string, os: OperatingSystem = currentOs()): Promise<boolean> {
  const real = await realpath(hostPath).catch(() => hostPath)
  if (isNamedAsProgram(hostPath, os) || isNamedAsProgram(real, os)) return true
  if (os === 'linux') return isProgramInside(real).catch(() => false)
  return os === 'mac' && runsInTerminal(real)
}

function isNamedAsProgram(hostPath: string, os: OperatingSystem): boolean {
  // Windows ignores dots and spaces at the end of a name.
  const extension = /\.([^./\\]+)$/.exec(hostPath.replace(/[. /\\]+$/, ''))?.[1].toLowerCase()
  return extension !== undefined && PROGRAMS[os].split(' ').includes(extension)
}

/**
 * Many Linux desktops choose the app by a file's content, whatever its name is. They let Wine run Windows programs and shortcuts, and Java
 * its archives.
 */
async function isProgramInside(hostPath: string): Promise<boolean> {
  await using file = await openToRead(hostPath)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(START_BYTES), 0, START_BYTES, 0)
  const start = buffer.toString('latin1', 0, bytesRead)
  return PROGRAM_STARTS.test(start) || (start.startsWith('PK\x03\x04') && start.startsWith(JAR_MARK, 30 + buffer.readUInt16LE(26)))
}

/** Whether macOS would run the file in Terminal, which it does for executable files without an extension. */
async function runsInTerminal(hostPath: string): Promise<boolean> {
  if (path.extname(hostPath)) return false
  const found = await stat(hostPath).catch(() => undefined)
  return found?.isFile() === true && (found.mode & 0o111) !== 0
}
