import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { appPath, aroundPrograms } from '@tesselwick/shared/processes/start-program.ts'
import { DesktopError } from '../desktop-error.ts'

export type Computer = {
  platform: NodeJS.Platform
  arch: string
  environment: Record<string, string | undefined>
  home: string
  canRun: (file: string) => boolean
  /** Returns a file's text, or an empty string if it can't be read. */
  read: (file: string) => string
}

const ON_PATH = ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser', 'microsoft-edge']
/** Debian's `chromium` is a script that takes 30 ms to find its program, and turns extensions on. */
const BEHIND_SCRIPT: Record<string, string> = { '/usr/bin/chromium': '/usr/lib/chromium/chromium' }
const MACOS_PROGRAMS = ['Google Chrome', 'Chromium', 'Microsoft Edge']
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

/** Finds the browser that draws the windows: the person's choice, otherwise an installed one. */
export function locateBrowser(chosen: string | undefined, computer: Computer = thisComputer()): string {
  const wanted = chosen || computer.environment.TESSELWICK_BROWSER
  if (wanted) {
    if (computer.canRun(wanted)) return wanted
    throw new DesktopError('no-browser', `The chosen browser ${wanted} cannot be run.`)
  }
  // On the PATH, there can be links to where agents write.
  const isSafe = (file: string) => computer.platform !== 'linux' || !aroundPrograms().agentsMayWrite(file)
  const found = places(computer).find((file) => computer.canRun(file) && isSafe(file))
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
  const folders = appPath(environment.PATH).split(':')
  return ON_PATH.flatMap((name) => folders.map((folder) => path.posix.join(folder, name)))
}

const CHROME_PACKAGE = 'google-chrome-stable_current_amd64.deb'

/**
 * Returns the command that installs these Debian packages, of which `chromium` stands for any browser. Undefined if the system doesn't use
 * Debian packages.
 */
export function installCommand(packages: string[], { arch, read }: Computer = thisComputer()): string | undefined {
  const release = read('/etc/os-release')
  if (!/^ID(_LIKE)?=.*debian/m.test(release)) return undefined
  const install = 'sudo apt-get update && sudo apt-get install'
  // Ubuntu's own browser is a snap, which can't read the app's folder.
  if (!packages.includes('chromium') || arch !== 'x64' || !/^ID=ubuntu$/m.test(release)) return `${install} ${packages.join(' ')}`
  const files = packages.map((name) => (name === 'chromium' ? `./${CHROME_PACKAGE}` : name))
  return `wget https://dl.google.com/linux/direct/${CHROME_PACKAGE} && ${install} ${files.join(' ')}`
}

function howToInstall(computer: Computer): string {
  if (computer.platform !== 'linux') return 'Install Google Chrome and start again.'
  const command = installCommand(['chromium'], computer)
  return command ? `Install it with: ${command}` : 'Install Chromium or Google Chrome and start again.'
}

export function thisComputer(): Computer {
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
        return false // The program doesn't exist.
      }
    },
    read: (file) => (existsSync(file) ? readFileSync(file, 'utf8') : ''),
  }
}
