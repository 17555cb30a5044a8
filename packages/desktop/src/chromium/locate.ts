import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { DesktopError } from '../desktop-error.ts'

export type Computer = {
  platform: NodeJS.Platform
  arch: string
  environment: Record<string, string | undefined>
  home: string
  canRun: (file: string) => boolean
  /** The text of a file, or nothing. */
  read: (file: string) => string
}

const ON_PATH = ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser', 'microsoft-edge']
/** Debian's `chromium` is a script that takes 30 ms to find its program and turns extensions on. */
const BEHIND_SCRIPT: Record<string, string> = { '/usr/bin/chromium': '/usr/lib/chromium/chromium' }
const MACOS_PROGRAMS = ['Google Chrome', 'Chromium', 'Microsoft Edge']
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

/** The browser that draws the windows: the person's choice, else the installed one. */
export function locateBrowser(chosen: string | undefined, computer: Computer = thisComputer()): string {
  const wanted = chosen || computer.environment.TESSELWICK_BROWSER
  if (wanted) {
    if (computer.canRun(wanted)) return wanted
    throw new DesktopError('no-browser', `The chosen browser ${wanted} cannot be run.`)
  }
  const found = places(computer).find((file) => computer.canRun(file))
  if (!found) throw new DesktopError('no-browser', `Tesselwick needs a browser to draw its windows. ${howToInstall(computer)}`)
  const behind = BEHIND_SCRIPT[found]
  return behind && computer.canRun(behind) ? behind : found
}

function places({ platform, environment, home }: Computer): string[] {
  if (platform === 'darwin')
    return ['/Applications', `${home}/Applications`].flatMap((folder) =>
      MACOS_PROGRAMS.map((name) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    )
  if (platform === 'win32')
    return [environment.ProgramFiles, environment['ProgramFiles(x86)'], environment.LOCALAPPDATA]
      .filter((folder) => folder !== undefined)
      .flatMap((folder) => WINDOWS_PROGRAMS.map((name) => path.win32.join(folder, name)))
  const folders = (environment.PATH ?? '').split(':').filter(Boolean)
  return ON_PATH.flatMap((name) => folders.map((folder) => path.posix.join(folder, name)))
}

function howToInstall({ platform, arch, read }: Computer): string {
  if (platform !== 'linux') return 'Install Google Chrome and start again.'
  const release = read('/etc/os-release')
  // Ubuntu's own package is a snap, which may not read the app's folder.
  if (/^ID=ubuntu$/m.test(release) && arch === 'x64')
    return 'Install it with: curl -O https://dl.google.com/linux/direct/google-chrome-stable_current_amd64.deb && sudo apt-get install ./google-chrome-stable_current_amd64.deb'
  if (/^ID(_LIKE)?=.*debian/m.test(release)) return 'Install it with: sudo apt-get install chromium'
  return 'Install Chromium or Google Chrome and start again.'
}

function thisComputer(): Computer {
  return {
    platform: process.platform,
    arch: process.arch,
    environment: process.env,
    home: homedir(),
    canRun(file) {
      try {
        accessSync(file, constants.X_OK)
        return true
      } catch {
        return false // There is no such program.
      }
    },
    read: (file) => (existsSync(file) ? readFileSync(file, 'utf8') : ''),
  }
}
