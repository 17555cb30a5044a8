import { aroundPrograms } from '@tesselwick/shared/processes/start-program.ts'
import { expect, onTestFinished, test } from 'vitest'
import { installCommand, locateBrowser, type Computer } from './locate.ts'

const computer = (programs: string[], changed: Partial<Computer> = {}): Computer => ({
  platform: 'linux',
  arch: 'x64',
  environment: { PATH: '/usr/local/bin:/usr/bin' },
  home: '/home/ada',
  canRun: (file) => programs.includes(file),
  read: () => 'NAME="Debian"\nID=debian\n',
  ...changed,
})
const windows: Partial<Computer> = {
  platform: 'win32',
  environment: { ProgramFiles: 'C:\\Program Files', LOCALAPPDATA: 'C:\\Users\\ada\\Local' },
}

test.each<[string, Computer, string]>([
  ['the program behind the script of Debian', computer(['/usr/bin/chromium', '/usr/lib/chromium/chromium']), '/usr/lib/chromium/chromium'],
  ['Chromium before Chrome', computer(['/usr/local/bin/google-chrome', '/usr/bin/chromium']), '/usr/bin/chromium'],
  [
    'a browser in the person’s own applications',
    computer(['/home/ada/Applications/Chromium.app/Contents/MacOS/Chromium'], { platform: 'darwin' }),
    '/home/ada/Applications/Chromium.app/Contents/MacOS/Chromium',
  ],
  [
    'a browser installed for one person alone',
    computer(['C:\\Users\\ada\\Local\\Google\\Chrome\\Application\\chrome.exe'], windows),
    'C:\\Users\\ada\\Local\\Google\\Chrome\\Application\\chrome.exe',
  ],
])('finds %s', (_what, found, file) => expect(locateBrowser(undefined, found)).toBe(file))

test('finds no browser that an agent could have put behind a link on the PATH', () => {
  const agents = '/usr/local/bin/chromium'
  onTestFinished(aroundPrograms.from({ agentsMayWrite: (place) => place === agents, ownFolder: () => undefined }).give())
  expect(locateBrowser(undefined, computer([agents, '/usr/bin/google-chrome']))).toBe('/usr/bin/google-chrome')
})

test('uses the browser that the person chose, or says that it cannot be run', () => {
  const chosen = computer(['/opt/chrome', '/usr/bin/chromium'], { environment: { TESSELWICK_BROWSER: '/opt/chrome', PATH: '/usr/bin' } })
  expect(locateBrowser(undefined, chosen)).toBe('/opt/chrome')
  expect(() => locateBrowser('/opt/none', chosen)).toThrow('The chosen browser /opt/none cannot be run.')
})

test.each([
  ['Debian', 'ID=debian\n', 'Install it with: sudo apt-get update && sudo apt-get install chromium'],
  ['Ubuntu', 'ID=ubuntu\nID_LIKE=debian\n', 'sudo apt-get install ./google-chrome-stable_current_amd64.deb'],
  ['another system', 'ID=void\n', 'Install Chromium or Google Chrome and start again.'],
])('names the command that installs a browser on %s', (_name, release, command) => {
  expect(() => locateBrowser(undefined, computer([], { read: () => release }))).toThrow(command)
})

test('one command installs a browser and everything else that is missing', () => {
  const on = (release: string) => installCommand(['chromium', 'xvfb'], computer([], { read: () => release }))
  expect(on('ID=debian\n')).toBe('sudo apt-get update && sudo apt-get install chromium xvfb')
  expect(on('ID=ubuntu\nID_LIKE=debian\n')).toMatch(/^wget \S+ && sudo apt-get update && sudo apt-get install \.\/google-chrome\S+ xvfb$/)
  expect(on('ID=void\n')).toBeUndefined()
})
