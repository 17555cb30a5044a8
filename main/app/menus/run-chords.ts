import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { ChordId } from '../../../src/shared/window-chords.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { AppWindows } from '../windows/app-windows.ts'
import { appCommands } from './app-commands.ts'

type ChordServices = {
  windows: () => AppWindows
  isSetupUp: () => boolean
  isDeveloperMode: () => boolean
  setTheme: (theme: 'light' | 'dark' | 'system') => void
  quit: () => void
  openMenu: (window: AppWindow) => Promise<void>
}

/**
 * Runs a chord's command. Settles when it is done, because the person's next keys wait for it. Without a window, only chords that open one
 * have an effect.
 */
export type RunChord = (chord: ChordId, window: AppWindow | undefined) => Promise<void> | void

/**
 * Creates the function that runs every chord, whether it comes from a menu, a raw key or a guest with the keyboard. Most chords are passed
 * on to the window's page.
 */
export function createChordRunner(services: ChordServices): RunChord {
  const { windows, isSetupUp, isDeveloperMode, setTheme, quit, openMenu } = services

  async function openWithNewChat() {
    const { openNewAppWindow, ask } = windows()
    if (await openNewAppWindow()) ask({ type: 'openNewChat' })
  }
  async function withoutWindow(chord: ChordId) {
    if (chord === 'newWindow' || chord === 'newTab') await windows().openNewAppWindow()
    if (chord === 'newChat') await openWithNewChat()
  }

  async function run(chord: ChordId, window: AppWindow): Promise<unknown> {
    switch (chord) {
      case 'newWindow':
        return windows().openNewAppWindow()
      case 'nothing':
        return undefined
      case 'closeWindow':
        return windows().close(window)
      case 'quit':
        return quit()
      case 'showMenu':
        // Don't wait for the menu to close, because the person's next keys are meant for it.
        return void openMenu(window).catch(captureFor('menus'))
      case 'toggleFullScreen':
        return window.setState((await window.state()) === 'fullscreen' ? 'normal' : 'fullscreen')
      case 'reloadApp':
        return isDeveloperMode() ? window.reload() : undefined
      case 'themeLight':
      case 'themeDark':
      case 'themeSystem':
        return isDeveloperMode() ? setTheme(({ themeLight: 'light', themeDark: 'dark', themeSystem: 'system' } as const)[chord]) : undefined
      case 'captureWindow':
        return isDeveloperMode() && windows().pages.send(window, { type: 'chord', chord })
      case 'actualSize':
      case 'zoomIn':
      case 'zoomOut': {
        // In an app window, the command may be meant for the guest that has the keyboard.
        const isForWindow = !isSetupUp() && windows().pages.send(window, { type: 'chord', chord })
        return isForWindow || appCommands.publish('command', { type: chord === 'actualSize' ? 'zoomReset' : chord })
      }
      default:
        return !isSetupUp() && windows().pages.ask(window, { type: 'chord', chord })
    }
  }
  return async (chord, window) => {
    await (window ? run(chord, window) : withoutWindow(chord)).catch(captureFor('menus'))
  }
}
