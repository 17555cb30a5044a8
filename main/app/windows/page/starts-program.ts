import { realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { currentOs, type OperatingSystem } from '../../../../src/shared/os-conventions.ts'

const PROGRAMS: Readonly<Record<OperatingSystem, string>> = {
  linux: 'desktop appimage run jar exe msi',
  mac: 'app command tool terminal workflow action jar fileloc inetloc',
  windows:
    'exe com scr pif bat cmd msi msp ps1 vbs vbe js jse wsf wsh hta cpl jar lnk url reg inf py pyw pyz application appref-ms settingcontent-ms',
}

/** Whether opening a file would run it or follow a shortcut in it, instead of showing it. For a link, its target counts. */
export async function startsProgram(hostPath: string, os: OperatingSystem = currentOs()): Promise<boolean> {
  const real = await realpath(hostPath).catch(() => hostPath)
  return isNamedAsProgram(hostPath, os) || isNamedAsProgram(real, os) || (os === 'mac' && (await runsInTerminal(real)))
}

function isNamedAsProgram(hostPath: string, os: OperatingSystem): boolean {
  // Windows ignores dots and spaces at the end of a name.
  const extension = /\.([^./\\]+)$/.exec(hostPath.replace(/[. /\\]+$/, ''))?.[1].toLowerCase()
  return extension !== undefined && PROGRAMS[os].split(' ').includes(extension)
}

/** Whether macOS would run the file in Terminal, which it does for executable files without an extension. */
async function runsInTerminal(hostPath: string): Promise<boolean> {
  if (path.extname(hostPath)) return false
  const found = await stat(hostPath).catch(() => undefined)
  return found?.isFile() === true && (found.mode & 0o111) !== 0
}
