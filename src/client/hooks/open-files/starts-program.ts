import { currentOs, type OperatingSystem } from '../../../shared/os-conventions.ts'

const PROGRAMS: Readonly<Record<OperatingSystem, string>> = {
  linux: 'desktop appimage run jar exe msi',
  mac: 'app command tool terminal workflow action jar fileloc inetloc',
  windows:
    'exe com scr pif bat cmd msi msp ps1 vbs vbe js jse wsf wsh hta cpl jar lnk url reg inf py pyw pyz application appref-ms settingcontent-ms',
}

/** Whether the system would run a file, or follow what it points to, where it shows others. */
export function startsProgram(path: string, os: OperatingSystem = currentOs()): boolean {
  // Windows leaves out dots and spaces at the end of a name.
  const extension = /\.([^./\\]+)$/.exec(path.replace(/[. /\\]+$/, ''))?.[1].toLowerCase()
  return extension !== undefined && PROGRAMS[os].split(' ').includes(extension)
}
