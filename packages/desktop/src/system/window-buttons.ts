import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { WindowButtons } from '../types/windows.ts'
import { hasWaylandWindows } from './running-desktop.ts'
import { readXSetting } from './x-settings.ts'

const ANSWER_WAIT_MS = 3000
const BUTTONS = ['minimize', 'maximize', 'close']
/** Where most desktops have them. */
const AT_END: WindowButtons = { start: false, end: true }

type ButtonSources = { environment: Record<string, string | undefined>; platform: NodeJS.Platform; run: RunProgram }

/** Reads where the desktop wants the buttons of windows. The browser follows GTK there, so this looks where GTK does. */
export async function readWindowButtons({ environment, platform, run }: ButtonSources): Promise<WindowButtons> {
  if (platform !== 'linux') return AT_END
  const layout = hasWaylandWindows(environment)
    ? await fromDesktop(run)
    : await readXSetting('Gtk/DecorationLayout', environment).catch(() => undefined) // Then the browser doesn't hear it either.
  const kept = layout ?? (await fromFiles(environment))
  return kept === undefined ? AT_END : buttonsIn(kept)
}

/** Reads a layout such as "close,minimize:menu". Only some of its parts are buttons of the browser's. */
function buttonsIn(layout: string): WindowButtons {
  const [start, end = false] = layout.split(':').map((side) => side.split(',').some((name) => BUTTONS.includes(name.trim())))
  return { start, end }
}

async function fromDesktop(run: RunProgram): Promise<string | undefined> {
  const asked = ['get', 'org.gnome.desktop.wm.preferences', 'button-layout']
  const { stdout } = await run('gsettings', asked, { timeoutMs: ANSWER_WAIT_MS })
  return /^'(.*)'$/m.exec(stdout)?.[1]
}

/** The person's own file counts before those of the system. */
async function fromFiles({ HOME = '', XDG_CONFIG_HOME, XDG_CONFIG_DIRS }: ButtonSources['environment']): Promise<string | undefined> {
  const folders = [XDG_CONFIG_HOME || path.join(HOME, '.config'), ...(XDG_CONFIG_DIRS || '/etc/xdg').split(':'), '/etc']
  for (const folder of folders) {
    const text = await readFile(path.join(folder, 'gtk-3.0/settings.ini'), 'utf8').catch(() => '') // Hardly anybody has all of them.
    const [, layout] = /^\s*gtk-decoration-layout\s*=\s*(.*?)\s*$/m.exec(text) ?? []
    if (layout !== undefined) return layout
  }
  return undefined
}
