// The outside programs that the project's own commands need: by Debian's package name, the places where each may lie.
// Anything that tests come to need is added here and nowhere else.
import { existsSync } from 'node:fs'
import path from 'node:path'

const onPath = (...names) =>
  (process.env.PATH ?? '').split(path.delimiter).flatMap((folder) => (folder ? names.map((name) => path.join(folder, name)) : []))

/** Every place where an installed browser may lie, the one to take first. */
export function browserPlaces(env = process.env, platform = process.platform) {
  if (env.TESSELWICK_BROWSER) return [env.TESSELWICK_BROWSER]
  if (platform === 'darwin')
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
      ['/Applications', path.join(env.HOME ?? '/', 'Applications')].map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    )
  if (platform === 'win32')
    return [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].flatMap((folder) =>
      folder
        ? ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'].map((name) => path.join(folder, name))
        : [],
    )
  // Debian's /usr/bin/chromium is a script that adds flags of its own.
  return [
    '/usr/lib/chromium/chromium',
    ...onPath('chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser', 'microsoft-edge'),
  ]
}
export const findBrowser = () => browserPlaces().find((place) => existsSync(place))

/** What `npm start` needs. */
export const START_PROGRAMS = { chromium: browserPlaces() }
/** What `npm test` and `npm run bench` need. */
export const TEST_PROGRAMS =
  process.platform === 'linux'
    ? {
        ...START_PROGRAMS,
        xvfb: onPath('Xvfb'),
        openbox: onPath('openbox'),
        xdotool: onPath('xdotool'),
        wmctrl: onPath('wmctrl'),
        xclip: onPath('xclip'),
        ffmpeg: onPath('ffmpeg'),
        bubblewrap: onPath('bwrap'),
        git: onPath('git'),
        python3: onPath('python3'),
      }
    : START_PROGRAMS
