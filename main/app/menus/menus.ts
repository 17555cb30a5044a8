import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { MenuCommand } from '../../../src/shared/menus.ts'
import { osOf } from '../../../src/shared/os-conventions.ts'
import { clampZoom } from '../../../src/shared/zoom.ts'
import { publisher } from '../../base/publisher.ts'
import { websitePageUrl } from '../../platform/sign-in/web-link.ts'
import { platformApiBaseUrl, websiteBaseUrl } from '../launch/platform-api.ts'
import type { AppWindows } from '../windows/app-windows.ts'
import { openExternal } from '../windows/page/open-external.ts'
import { getMachinePreferences, getWorkspacePreferences } from '../workspaces/preferences.ts'
import { createApplicationMenu, type MenuState } from './application-menu.ts'
import { popUpMenu } from './open-menu.ts'
import { menuCommandsIn } from './template.ts'
import { createChordRunner, type RunChord } from './run-chords.ts'

/** Where a menu opened by a key appears, below the window's bar. In pixels at normal zoom. */
const MENU_AT = { x: 8, y: 40 }

type Menus = {
  run: RunChord
  /** Opens the app's menu in a window. Without a position, uses the one for the menu key. */
  openApplicationMenu: (window: AppWindow, at?: { x: number; y: number }) => Promise<void>
  commands: () => MenuCommand[]
  runCommand: (id: string, window: AppWindow) => unknown
  /** Sets the zoom of the windows' interface, which affects where the menu appears. */
  setZoom: (zoom: number) => void
}

let current: Menus | undefined
/** Returns this process's menus, for procedures that windows call. */
export function getMenus(): Menus {
  if (!current) throw new Error('There are no menus yet')
  return current
}

/** Creates the menus, once and before there is any window. Each menu is built when it opens, from the current state. */
export function createMenus({
  windows,
  quit,
  isSetupUp = () => false,
  platform = process.platform,
}: {
  windows: () => AppWindows
  /** Ends the app, after asking whatever a quit has to ask. */
  quit: () => void
  isSetupUp?: () => boolean
  platform?: NodeJS.Platform
}): Menus {
  const os = osOf(platform)
  const isDeveloperMode = () => getWorkspacePreferences().get('developerMode')
  let update: MenuState['update'] = 'check'
  let zoom = 1
  publisher.subscribe('updates.status', ({ status }) => {
    update = status.type === 'downloaded' ? 'install' : status.type === 'inactive' ? undefined : 'check'
  })

  const menuNow = () => {
    const { canMerge, canReopen, mergeAllWindows, reopenClosedAppWindow, pages } = windows()
    return createApplicationMenu(
      {
        os,
        isAppWindow: !isSetupUp(),
        isDeveloperMode: isDeveloperMode(),
        ...(update && { update }),
        canMerge: canMerge(),
        canReopen: canReopen(),
        sendsFeedback: platformApiBaseUrl() !== '',
        hasWebsite: websiteBaseUrl() !== '',
      },
      {
        run,
        command: (to, command) => void pages.send(to, command),
        mergeAll: mergeAllWindows,
        reopenWindow: () => reopenClosedAppWindow(),
        triggerUpdate: (what) => publisher.publish(`updates.trigger-${what}`, null),
        openSupport: async () => openExternal(await websitePageUrl('/support')),
        leaveDeveloperMode: () => getWorkspacePreferences().set('developerMode', false),
      },
    )
  }
  const openMenu: Menus['openApplicationMenu'] = async (window, at) => {
    const byKey = { x: Math.round(MENU_AT.x * zoom), y: Math.round(MENU_AT.y * zoom) }
    await popUpMenu(windows().pages, window, menuNow(), { at: at ?? byKey, fromKeyboard: !at })
  }
  const run = createChordRunner({
    windows,
    isSetupUp,
    isDeveloperMode,
    setTheme: (theme) => getMachinePreferences().set('theme', theme),
    quit,
    openMenu,
  })
  current = {
    run,
    openApplicationMenu: openMenu,
    commands: () => menuCommandsIn(menuNow()).map(({ accelerator, chord, id, label }) => ({ accelerator, chord, id, label })),
    runCommand: (id, window) =>
      menuCommandsIn(menuNow())
        .find((command) => command.id === id)
        ?.click(window),
    setZoom(next) {
      zoom = clampZoom(next)
    },
  }
  return current
}
